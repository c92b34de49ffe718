/**
 * Types the build settings, each of which can be absent, and the imports of Vue components.
 */
interface ImportMetaEnv {
  readonly VITE_LIVE_SERVER?: string
  readonly VITE_QA_SERVER?: string
  readonly VITE_DEV_SERVER?: string
  readonly VITE_QA_VERSION?: string
  readonly VITE_DEV_VERSION?: string
}

declare module '*.vue' {
  import type { Component } from 'vue'
  const component: Component
  export default component
}
