/** While the upload rewrites ids, snapshots and queue rows, no screen is left. */
const updates = new Set<Promise<unknown>>()

export async function duringDatabaseUpdate<T>(work: () => Promise<T>): Promise<T> {
  const running = work()
  const settled = running.catch(() => {})
  updates.add(settled)
  try {
    return await running
  } finally {
    updates.delete(settled)
  }
}

export async function WaitForDatabaseUpdateToFinish() {
  while (updates.size) await Promise.all(updates)
}
