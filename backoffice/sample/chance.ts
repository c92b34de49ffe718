/** Repeatable chance: the sample data is the same at every start. */
export class Chance {
  constructor(private seed: number) {}

  /** From 0 to below 1. */
  next(): number {
    this.seed = (this.seed + 0x6d2b79f5) | 0
    let t = Math.imul(this.seed ^ (this.seed >>> 15), 1 | this.seed)
    t = (t + Math.imul(t ^ (t >>> 7), 61 | t)) ^ t
    return ((t ^ (t >>> 14)) >>> 0) / 4294967296
  }
  /** From 0 to below `end`. */
  below(end: number): number {
    return Math.floor(this.next() * end)
  }
  of<T>(list: readonly T[]): T {
    return list[this.below(list.length)]!
  }
  in(share: number): boolean {
    return this.next() < share
  }
}

export const times = <T>(count: number, make: (place: number) => T) =>
  Array.from({ length: count }, (_, place) => make(place))

/** When the sample records last changed, unless they say otherwise. */
export const changed = Date.UTC(2026, 0, 5, 8)
