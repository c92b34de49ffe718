import { build, preview } from 'vite'
import type { TestProject } from 'vitest/node'

declare module 'vitest' {
  export interface ProvidedContext {
    address: string
  }
}

/** Builds the app with its test door and serves it, with the stand-in, to all journeys. */
export default async function serve(project: TestProject) {
  const outDir = 'dist-test'
  await build({ mode: 'test', logLevel: 'warn', build: { outDir, emptyOutDir: true } })
  const server = await preview({ mode: 'test', logLevel: 'warn', build: { outDir }, preview: { port: 4273 } })
  project.provide('address', server.resolvedUrls!.local[0]!)
  return () => server.close()
}
