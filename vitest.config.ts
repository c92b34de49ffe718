import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vitest/config'

const alias = { '@': fileURLToPath(new URL('./src', import.meta.url)), '~test': fileURLToPath(new URL('./test', import.meta.url)) }

export default defineConfig({
  test: {
    projects: [
      {
        resolve: { alias },
        test: { name: 'unit', include: ['{src,backoffice}/**/*.test.ts'], setupFiles: ['test/setup.ts'] },
      },
      {
        test: { name: 'journeys', include: ['e2e/**/*.test.ts'], globalSetup: ['e2e/build.ts'], testTimeout: 30_000 },
      },
    ],
  },
})
