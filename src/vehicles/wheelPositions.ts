import { database, type Queries } from '@/database/connection'
import { GetTabletSetting } from '@/database/settings'

type Wheels = readonly { numWheels: number }[]

/** By its place from the front. */
export const axleLetter = (axle: number) => String.fromCharCode(65 + axle)

/** Down the left side from the front, then up the right side from the back. The middle wheel of an odd axle is on the right. */
export function anticlockwise(axles: Wheels): string[] {
  const left = axles.flatMap(({ numWheels }, axle) =>
    Array.from({ length: Math.floor(numWheels / 2) }, (_, wheel) => `${axleLetter(axle)}${wheel + 1}`),
  )
  const right = axles.map(({ numWheels }, axle) =>
    Array.from({ length: Math.ceil(numWheels / 2) }, (_, wheel) => `${axleLetter(axle)}${numWheels - wheel}`),
  )
  return [...left, ...right.reverse().flat()]
}

/** In the order that the fitter has chosen. */
export async function CalculateWheelPositions(axles: Wheels, on: Queries = database): Promise<string[]> {
  const order = await GetTabletSetting('wheelpositionorder', on)
  const positions = anticlockwise(axles)
  return order === 'clock' ? positions.reverse() : order === 'alpha' ? positions.sort() : positions
}
