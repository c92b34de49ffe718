import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vite'
import { VitePWA } from 'vite-plugin-pwa'
import { backOffice } from './backoffice/plugin.ts'

export default defineConfig({
  resolve: { alias: { '@': fileURLToPath(new URL('./src', import.meta.url)) } },
  plugins: [
    vue(),
    backOffice(),
    // A new version waits until the app is closed or the sign-in opens: it never reloads a screen under the fitter's hands.
    VitePWA({
      registerType: 'prompt',
      injectRegister: 'script-defer',
      manifest: {
        name: 'Brenlow',
        short_name: 'Brenlow',
        description: 'The app for mobile tyre fitters',
        display: 'standalone',
        background_color: '#ffffff',
        theme_color: '#101a26',
        icons: [
          { src: 'img/icon-192.png', sizes: '192x192', type: 'image/png' },
          { src: 'img/icon-512.png', sizes: '512x512', type: 'image/png', purpose: 'any' },
          { src: 'img/icon-maskable.png', sizes: '512x512', type: 'image/png', purpose: 'maskable' },
        ],
      },
      workbox: {
        // The very first page has its later parts offline too.
        clientsClaim: true,
        globPatterns: ['**/*.{html,js,css,svg,png,xml,wasm,woff2}'],
        globIgnores: ['**/sqlite3-{worker1,opfs}*'],
        maximumFileSizeToCacheInBytes: 4_000_000,
        navigateFallbackDenylist: [/^\/api\//, /^\/control\//],
      },
    }),
  ],
  worker: { format: 'es', rolldownOptions: { checks: { pluginTimings: false } } },
  optimizeDeps: { exclude: ['@sqlite.org/sqlite-wasm'] },
  build: {
    target: 'es2022',
    chunkSizeWarningLimit: 1000,
    rolldownOptions: {
      checks: { pluginTimings: false },
      // They stay as they are in most new versions: what is on the device already is not downloaded again.
      output: { codeSplitting: { groups: [{ name: 'libraries', test: /node_modules\/(@?vue|@?quasar|kysely)\// }] } },
    },
  },
})
