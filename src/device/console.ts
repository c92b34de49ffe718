import { device } from './stores'

/** Silences the console, except in builds for the company's own tests. */
export function AllowLogging() {
  if (device.get('QAVersion') === 'false') console.log = console.info = console.debug = () => {}
}
