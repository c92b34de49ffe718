import { database, type Queries } from '@/database/connection'
import { GetTabletSetting } from '@/database/settings'

type Wheels = readonly { numWheels: number }[]

/** The letter that the positions of an axle begin with. The front axle has "A". */
export const axleLetter = (axle: number) => String.fromCharCode(65 + axle)

/**
 * Goes down the left side from the front, and up the right side from the back. The middle wheel of an axle with an odd
 * number counts as right.
 */
function anticlockwise(axles: Wheels): string[] {
  const left = axles.flatMap(({ numWheels }, axle) =>
    Array.from({ length: Math.floor(numWheels / 2) }, (_, wheel) => `${axleLetter(axle)}${wheel + 1}`),
  )
  const right = axles.map(({ numWheels }, axle) =>
    Array.from({ length: Math.ceil(numWheels / 2) }, (_, wheel) => `${axleLetter(axle)}${numWheels - wheel}`),
  )
  return [...left, ...right.reverse().flat()]
}

/** Gives the positions in the order that the fitter has chosen in the settings. */
export async function CalculateWheelPositions(axles: Wheels, on: Queries = database): Promise<string[]> {
  const order = await GetTabletSetting('wheelpositionorder', on)
  const positions = anticlockwise(axles)
  if (order === 'clock') return positions.reverse()
  return order === 'alpha' ? positions.sort() : positions
}
