import { database, transaction, type Queries } from '@/database/connection'
import { timedFailure } from '@/database/log'
import { one } from '@/database/query'
import { hasEnded } from '@/jobs/lists'
import { companySettings, usesLiveStock, type CompanySettings } from '@/server/companySettings'
import { GetQueuedCasingByJobId } from './queuedCasings'
import { CompleteRequestByJobId } from './requests'
import { readJobStock, returnToVan, returnUnfittedTyres } from './returns'
import {
  callOffCompletion,
  CreateCasingTransaction,
  InsertLiveStockTransaction,
  InsertLiveStockTransactions,
  leaveToOffice,
  leaveToOthers,
} from './transactions'
import { UpdateMultipleVehicleStockJobDetails } from './vanStock'
import type { VanStockItem } from './vanStockReads'

/** The position of stock that belongs to the job as a whole, and to none of its wheels. */
export const WHOLE_JOB = 'N/A'

/** Tells the warehouse to make casings of the tyres that were removed on the job. */
export async function ProcessCasingsToSend(jobId: string, settings: CompanySettings, on: Queries = database) {
  if (!usesLiveStock(settings)) return
  await transaction(async tx => {
    const queued = await GetQueuedCasingByJobId(jobId, tx)
    const unsent = queued.filter(({ sent }) => sent === 'false')
    for (const { id } of unsent) await CreateCasingTransaction(id, jobId, tx)
  }, on)
}

/**
 * The office has completed the job. Tells the warehouse what it hears when the fitter completes one. Call it while the
 * job still has its status: where the fitter has ended it himself, all of this is recorded already.
 */
export async function completeStockForOffice(jobId: string, tx: Queries) {
  const settings = companySettings()
  if (!usesLiveStock(settings)) return
  const job = await one(
    tx.selectFrom('jobs').select('status').where('id', '=', jobId),
    timedFailure('completeStockForOffice', `Failed to read the status of job ${jobId}`),
  )
  if (!job || hasEnded(job.status)) return
  await ProcessCasingsToSend(jobId, settings, tx)
  await returnUnfittedTyres(jobId, tx)
  await CompleteRequestByJobId(jobId, tx)
  await InsertLiveStockTransaction({ type: 'CompleteInvoice', jobId }, tx)
  await leaveToOffice(jobId, tx)
}

/**
 * Somebody else goes on with the job. What was fitted on it stays there, as the warehouse has it, and the tyres that
 * were removed become casings now, since only this device knows of them. What was only reserved goes back to the van.
 */
export async function leaveStockToOthers(jobId: string, tx: Queries) {
  await callOffCompletion(jobId, tx)
  await ProcessCasingsToSend(jobId, companySettings(), tx)
  const { vanStock, addOnItems, casings } = await readJobStock(jobId, tx)
  const reserved = [...vanStock, ...addOnItems, ...casings].filter(({ wheelPosition }) => !wheelPosition)
  await returnToVan(jobId, reserved, tx)
  await leaveToOthers(jobId, tx)
}

/** Puts what the fitter has picked on the job as a whole. */
export async function ProcessLiveStockAdded_JobMain(
  jobId: string,
  picked: readonly Pick<VanStockItem, 'id' | 'itemId' | 'uniqueId'>[],
  settings: CompanySettings,
  on: Queries = database,
) {
  if (!usesLiveStock(settings)) return
  await transaction(async tx => {
    await UpdateMultipleVehicleStockJobDetails(picked, jobId, WHOLE_JOB, tx)
    await InsertLiveStockTransactions(
      'MoveItem_Job',
      picked.map(({ id, itemId, uniqueId }) => ({
        jobId,
        itemId,
        uniqueId,
        vehicleStockId: id,
        wheelPosition: WHOLE_JOB,
      })),
      tx,
    )
  }, on)
}
