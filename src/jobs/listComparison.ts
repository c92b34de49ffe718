/** Takes out of the first list what the second holds too. The first list itself is changed. */
export function CompareArrays_FindDifferences<T>(first: T[], second: readonly T[]): T[] {
  const held = new Set(second)
  const rest = first.filter(item => !held.has(item))
  first.splice(0, first.length, ...rest)
  return first
}

export function CompareArrays_FindMatches<T>(first: readonly T[], second: readonly T[]): T[] {
  const held = new Set(second)
  return first.filter(item => held.has(item))
}

/** Position by position; a number equals its text. */
export const CompareArrays_CheckIfEqual = (first: readonly unknown[], second: readonly unknown[]) =>
  first.length === second.length && first.every((item, place) => String(item) === String(second[place]))
