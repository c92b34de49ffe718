const tooLong = 5000

/** The one connection serves one transaction, or one statement outside of any, at a time. */
export class Turns {
  private last: Promise<unknown> = Promise.resolve()
  private holder = () => ''

  /** Resolves to the function that ends the turn. Both names are only for a wait that takes too long. */
  async take(waiting: string, holding = () => waiting): Promise<() => void> {
    let end!: () => void
    const before = this.last
    this.last = new Promise<void>(ended => (end = ended))
    const overdue = import.meta.env.PROD
      ? undefined
      : setTimeout(() => console.error(`Still waiting: ${waiting}\nbehind: ${this.holder()}`), tooLong)
    await before
    clearTimeout(overdue)
    this.holder = holding
    return end
  }
}
