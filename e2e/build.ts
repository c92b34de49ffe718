import { build } from 'vite'

export const outDir = 'dist-test'

/** Builds the app with its test door, once for all journeys. */
export default async function buildForTests() {
  await build({ mode: 'test', logLevel: 'warn', build: { outDir, emptyOutDir: true } })
}
