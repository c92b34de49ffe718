import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'

const alias = {
  '@': fileURLToPath(new URL('./src', import.meta.url)),
  '~test': fileURLToPath(new URL('./test', import.meta.url)),
}

export default defineConfig({
  test: {
    projects: [
      {
        plugins: [vue()],
        resolve: { alias },
        test: {
          name: 'unit',
          include: ['{src,backoffice}/**/*.test.ts'],
          setupFiles: ['test/setup.ts'],
          // They only end what hangs: a busy machine takes many times as long as a quiet one.
          testTimeout: 300_000,
          expect: { poll: { timeout: 30_000 } },
          // The library's part for servers shows nothing.
          alias: { quasar: fileURLToPath(new URL('./node_modules/quasar/dist/quasar.client.js', import.meta.url)) },
        },
      },
      {
        test: {
          name: 'journeys',
          include: ['e2e/**/*.test.ts'],
          globalSetup: ['e2e/build.ts'],
          testTimeout: 300_000,
          hookTimeout: 180_000,
          expect: { poll: { timeout: 60_000 } },
          // Each has a browser and a server of its own: a few at a time, once the unit tests are done.
          maxWorkers: 6,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})
