const setting = import.meta.env

/** Settings that are fixed when the app is built. */
export const build = {
  CURRENT_VERSION: '3.5.13.0',
  QA_VERSION: setting.VITE_QA_VERSION === 'true',
  DEV_VERSION: setting.VITE_DEV_VERSION === 'true',
  servers: {
    live: setting.VITE_LIVE_SERVER,
    qa: setting.VITE_QA_SERVER,
    development: setting.VITE_DEV_SERVER,
  },
}
