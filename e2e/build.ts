import { build } from 'vite'

export const outDir = 'dist-test'

/** Builds the app with its test door, once for all journeys: otherwise as it goes to the fitters. */
export default async function buildForTests() {
  process.env.NODE_ENV = 'production'
  await build({ mode: 'test', logLevel: 'warn', build: { outDir, emptyOutDir: true } })
}
