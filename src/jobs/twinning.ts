import { alert } from '@/device/prompts'
import { message } from '@/database/log'

type Depths = readonly (number | null)[]

/**
 * Whether the tyre at this place of the list differs too much from one beside it on its side of the axle. The depths stand
 * in the order of the wheels; a tyre that lacks one is not compared.
 */
export function CheckForTwinningRequired(
  index: number, wheelPositions: readonly string[], outer: Depths, middle: Depths, inner: Depths, tolerance: number,
): boolean {
  const rightSide = wheelPositions.length / 2
  const differsFrom = (other: number) => {
    const pairs = [outer, middle, inner].map(depths => [depths[index], depths[other]] as const)
    return wheelPositions[other]?.[0] === wheelPositions[index]![0] && pairs.every(([one, two]) => one && two) &&
      pairs.some(([one, two]) => one! < two! - tolerance || one! > two! + tolerance)
  }
  try {
    return (index !== rightSide - 1 && differsFrom(index + 1)) || (index !== rightSide && differsFrom(index - 1))
  } catch (error) {
    void alert(`CheckForTwninningRequired - ${message(error)}`)
    return false
  }
}
