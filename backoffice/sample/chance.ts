/** Random numbers that repeat: the same seed gives the same sample data at every start. */
export class Chance {
  constructor(private seed: number) {}

  /** Gives a number from 0 to below 1. */
  next(): number {
    this.seed = (this.seed + 0x6d2b79f5) | 0
    let t = Math.imul(this.seed ^ (this.seed >>> 15), 1 | this.seed)
    t = (t + Math.imul(t ^ (t >>> 7), 61 | t)) ^ t
    return ((t ^ (t >>> 14)) >>> 0) / 4294967296
  }
  /** Gives a whole number from 0 to below `end`. */
  below(end: number): number {
    return Math.floor(this.next() * end)
  }
  /** Gives one entry of the list. */
  of<T>(list: readonly T[]): T {
    return list[this.below(list.length)]!
  }
  /** Gives true in this share of all calls, so 0.3 means three of ten. */
  in(share: number): boolean {
    return this.next() < share
  }
}

export const times = <T>(count: number, make: (place: number) => T) =>
  Array.from({ length: count }, (_, place) => make(place))

/** The date on which the sample lists have last changed. */
export const lastChange = Date.UTC(2026, 0, 5, 8)
