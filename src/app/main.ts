/*
 * Starts watching the back button and new versions, then mounts the app; in test mode the test
 * door is loaded first, so that journeys find it on `window` once a screen shows.
 */
import 'quasar/dist/quasar.css'
import './style.css'
import { Quasar } from 'quasar'
import icons from 'quasar/icon-set/svg-material-icons.js'
import { createApp } from 'vue'
import { watchBackButton } from '@/device/backButton'
import { watchVersion } from '@/device/newVersion'
import App from './App.vue'

watchBackButton()
watchVersion()
const showApp = () => void createApp(App).use(Quasar, { iconSet: icons }).mount('#app')

if (import.meta.env.MODE === 'test') void import('./testDoor').then(showApp)
else showApp()
