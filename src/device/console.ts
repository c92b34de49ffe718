import { device } from './stores'

/** Builds for the company's own tests keep their console. */
export function AllowLogging() {
  if (device.get('QAVersion') === 'false') console.log = console.info = console.debug = () => {}
}
