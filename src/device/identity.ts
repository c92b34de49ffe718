import { device } from './stores'

export function deviceIdentifier(): string {
  const stored = device.get('deviceidentifier')
  if (stored) return stored
  const created = crypto.randomUUID()
  device.set('deviceidentifier', created)
  return created
}

/** The shorter side decides, since the device can be turned. */
export const isTablet = () => Math.min(screen.width, screen.height) >= 600
