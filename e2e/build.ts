import { build, type Plugin } from 'vite'

export const outDir = 'dist-test'

/** Builds the app for fitters with `window.brenlow` added. */
export async function buildApp(outDir: string, ...plugins: Plugin[]) {
  process.env.NODE_ENV = 'production'
  await build({ mode: 'test', logLevel: 'warn', build: { outDir, emptyOutDir: true }, plugins })
}

/** Runs once, before all journeys. */
export default () => buildApp(outDir)
