import type { Queries } from '@/database/connection'
import { timedFailure } from '@/database/log'
import { one, run } from '@/database/query'
import type { Id } from '@/database/text'

// With its completion the warehouse sells all that a job has. Should the server give the job back, what is sold stays on it,
// and the warehouse hears nothing more of that.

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
    const sold = on.selectFrom(table).select('itemId').where('itemId', '=', Number(itemId)).where('isSold', '=', 'true')
    if (await one(sold, timedFailure('isSold', `Failed to find out whether item ${itemId} is sold`))) return true
  }
  return false
}
