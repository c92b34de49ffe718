import { device } from './stores'

export function deviceIdentifier(): string {
  const known = device.get('deviceidentifier')
  if (known) return known
  const made = crypto.randomUUID()
  device.set('deviceidentifier', made)
  return made
}

/** The shorter side decides, since the device can be turned. */
export const isTablet = () => Math.min(screen.width, screen.height) >= 600
