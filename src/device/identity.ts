import { device } from './stores'

export function deviceIdentifier(): string {
  const known = device.get('deviceidentifier')
  if (known) return known
  const made = crypto.randomUUID()
  device.set('deviceidentifier', made)
  return made
}

/** Measured on the shorter side, so that turning the device changes nothing. */
export const isTablet = () => Math.min(screen.width, screen.height) >= 600
