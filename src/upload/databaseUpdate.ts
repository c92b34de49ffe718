/**
 * While the upload writes ids and queue rows, the app does not change to another screen: that could read them half
 * changed.
 */
const updates = new Set<Promise<unknown>>()

export async function duringDatabaseUpdate<T>(update: () => Promise<T>): Promise<T> {
  const running = update()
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
