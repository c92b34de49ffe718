import { build } from 'vite'

export const outDir = 'dist-test'

/** Builds the app once for all journeys. It is the build for fitters with `window.brenlow` added. */
export default async function buildForTests() {
  process.env.NODE_ENV = 'production'
  await build({ mode: 'test', logLevel: 'warn', build: { outDir, emptyOutDir: true } })
}
