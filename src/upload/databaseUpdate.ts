/** While the upload rewrites ids, snapshots and queue rows, no screen is left. */
let update: Promise<unknown> | null = null

export async function duringDatabaseUpdate<T>(work: () => Promise<T>): Promise<T> {
  const running = work()
  const settled = running.catch(() => {})
  update = settled
  try {
    return await running
  } finally {
    if (update === settled) update = null
  }
}

export async function WaitForDatabaseUpdateToFinish() {
  while (update) await update
}
