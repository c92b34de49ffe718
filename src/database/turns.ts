/** Only a deadlock takes so long. Tests are to show it at once. */
const patience = import.meta.env.PROD ? 120_000 : 4000
/** The time is counted in steps. While a device sleeps it makes none, so its writes are not given up when it wakes. */
const steps = 10

/** The database has one connection. It serves one transaction at a time, or one statement outside of any. */
export class Turns {
  private last: Promise<unknown> = Promise.resolve()
  private holder = () => ''

  /**
   * Waits for its turn and gives the function that ends it. Whoever waits inside a transaction for that transaction's
   * end would wait for ever, so this rejects after a while and says who waited for whom.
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
