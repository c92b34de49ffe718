import type { Queries } from '@/database/connection'
import { timedFailure } from '@/database/log'
import { one, run } from '@/database/query'
import type { Id } from '@/database/text'

// The warehouse sells all that a job has when it hears of the completion. The server and the office can still give the
// job back to the fitter, so what is sold stays at its wheel as long as the device has the job. It is not on the van any
// more, and no movement of it is recorded.

const tables = ['cache_vehiclestock', 'cache_casings'] as const

export async function markSold(jobId: string, tx: Queries) {
  for (const table of tables) {
    await run(
      tx.updateTable(table).set({ isSold: 'true' }).where('jobId', '=', jobId),
      timedFailure('markSold', `Failed to mark the stock of job ${jobId} as sold`),
    )
  }
}

export async function isSold(itemId: Id, on: Queries): Promise<boolean> {
  if (!Number(itemId)) return false
  for (const table of tables) {
    const sold = await one(
      on.selectFrom(table).select('itemId').where('itemId', '=', Number(itemId)).where('isSold', '=', 'true'),
      timedFailure('isSold', `Failed to find out whether item ${itemId} is sold`),
    )
    if (sold) return true
  }
  return false
}

/** The warehouse has taken the item back and given it to the van again. */
export async function forgetSold(itemId: number, tx: Queries) {
  for (const table of tables) {
    await run(
      tx.deleteFrom(table).where('itemId', '=', itemId).where('isSold', '=', 'true'),
      timedFailure('forgetSold', `Failed to delete the sold item ${itemId}`),
    )
  }
}
