import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { defineConfig, type Plugin, type Rolldown } from 'vite'
import { VitePWA } from 'vite-plugin-pwa'
import { backOffice } from './backoffice/plugin.ts'

const licences = 'licences.txt'

/** Vite lists the licences of the page's own scripts. What else is built in has the file of its licence here. */
const otherLicences = {
  '@fontsource-variable/roboto': '@fontsource-variable/roboto/LICENSE',
  workbox: 'workbox-core/LICENSE',
  'Material Icons, @sqlite.org/sqlite-wasm and ZXing-C++': '@quasar/extras/exports/material-icons/LICENSE',
}

const addOtherLicences = (): Plugin => ({
  name: 'add-other-licences',
  apply: 'build',
  generateBundle: {
    order: 'post',
    handler(_, bundle) {
      const list = bundle[licences] as Rolldown.OutputAsset
      const others = Object.entries(otherLicences).map(([name, file]) => {
        const text = readFileSync(`node_modules/${file}`, 'utf8').trim()
        return `## ${name}\n\n${text}\n`
      })
      list.source = [list.source, ...others].join('\n')
    },
  },
})

export default defineConfig({
  resolve: { alias: { '@': fileURLToPath(new URL('./src', import.meta.url)) } },
  plugins: [
    vue(),
    backOffice(),
    addOtherLicences(),
    // A new version waits until the app is closed or the sign-in opens: it never reloads a screen under the fitter's hands.
    VitePWA({
      registerType: 'prompt',
      // `device/newVersion` does it.
      injectRegister: false,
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
        navigateFallbackDenylist: [/^\/api\//, /^\/control\//, /^\/licences/],
      },
    }),
  ],
  worker: { format: 'es', rolldownOptions: { checks: { pluginTimings: false } } },
  optimizeDeps: { exclude: ['@sqlite.org/sqlite-wasm'] },
  build: {
    target: 'es2022',
    license: { fileName: licences },
    chunkSizeWarningLimit: 1000,
    rolldownOptions: {
      checks: { pluginTimings: false },
      // They stay as they are in most new versions: what is on the device already is not downloaded again.
      output: { codeSplitting: { groups: [{ name: 'libraries', test: /node_modules\/(@?vue|@?quasar|kysely)\// }] } },
    },
  },
})
