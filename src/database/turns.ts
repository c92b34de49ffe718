/** In production only a deadlock takes so long; in tests it is to be seen at once. */
const patience = import.meta.env.PROD ? 120_000 : 4000
/** Counted in steps: a device that sleeps makes none, and its writes are still good when it wakes. */
const steps = 10

/** The one connection serves one transaction, or one statement outside of any, at a time. */
export class Turns {
  private last: Promise<unknown> = Promise.resolve()
  private holder = () => ''

  /**
   * Resolves to the function that ends the turn. What waits inside a transaction for that transaction's end would wait for
   * ever: it is given up, and says what it waited for.
   */
  async take(waiting: string, holding = () => waiting): Promise<() => void> {
    let end!: () => void
    const before = this.last
    this.last = new Promise<void>(ended => (end = ended))
    let overdue: ReturnType<typeof setInterval> | undefined
    const tooLong = new Promise<never>((_, reject) => {
      let left = steps
      overdue = setInterval(() => {
        if (--left === 0) reject(new Error(`Waited too long: ${waiting}\nbehind: ${this.holder()}`))
      }, patience / steps)
    })
    try {
      await Promise.race([before, tooLong])
    } catch (error) {
      void before.then(end)
      throw error
    } finally {
      clearInterval(overdue)
    }
    this.holder = holding
    return end
  }
}
