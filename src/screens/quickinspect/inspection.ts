/*
 * Reads, saves and closes the quick inspection of the current job. One table of cells ties the
 * fields of a row to the columns of a work item, and both loading and saving go through it, so
 * they cannot drift apart. Completing and pausing first save the whole sheet, then record the
 * state of the inspection and pause the audit, all in one transaction. The job is taken from
 * currentJob() in each step, so a job must be open before anything here is called.
 */
import { cancelAuditJob } from '@/audits/closing'
import { PauseQuickInspectAudit, recordInspection } from '@/audits/jobs'
import { transaction, type Queries } from '@/database/connection'
import { failure, logInfo } from '@/database/log'
import { one } from '@/database/query'
import { choice, reading, tick, words } from '@/jobs/cells'
import { ProcessQuickInspections, RetrieveDetailsFromDatabase, type Cells } from '@/jobs/inspectionItems'
import { saveInspectionPhotos, type InspectionPhoto } from '@/jobs/inspectionPhotos'
import { currentJob } from '@/jobs/currentJob'
import { roundStringNumber } from '@/jobs/rounding'

/** What the fitter finds at one wheel. Readings stay texts as he types them. */
export type QuickInspectionRow = {
  wheelPosition: string
  treadDepthOuter: string
  treadDepthMiddle: string
  treadDepthInner: string
  pressure: string
  isRegrooved: boolean
  followUpWorkRequired: boolean
  CreateFollowupWork: boolean
  comments: string
  /**
   * Null where nothing has been chosen, as at a wheel without work.
   */
  workPriority: number | null
  followUpWorkOption: number | null
}

/**
 * The column behind each field and the way it is converted. The wheel position has no entry, since
 * loading takes the positions from the vehicle. A field added to the row needs its cell here to be
 * loaded and saved.
 */
const cells: Cells<QuickInspectionRow> = {
  treadDepthOuter: reading('treaddepthouter'),
  treadDepthMiddle: reading('treaddepthmiddle'),
  treadDepthInner: reading('treaddepthinner'),
  pressure: reading('pressure'),
  isRegrooved: tick('hasbeenregrooved'),
  followUpWorkRequired: tick('followupworkrequired'),
  CreateFollowupWork: tick('CreateFollowupWork'),
  comments: words('comments'),
  workPriority: choice('workPriority'),
  followUpWorkOption: choice('followUpWorkOption'),
}

/**
 * The decimal places with which each stored reading is shown: a tread depth of 14 becomes '14.0'
 * and a pressure of 120 becomes '120.00'.
 */
export const decimals = { treadDepthOuter: 1, treadDepthMiddle: 1, treadDepthInner: 1, pressure: 2 } as const

export async function loadRows(): Promise<QuickInspectionRow[]> {
  const rows = await RetrieveDetailsFromDatabase(currentJob().id, currentJob().vehicle?.wheelPositions ?? [], cells)
  for (const row of rows) {
    for (const [field, places] of Object.entries(decimals) as [keyof typeof decimals, number][]) {
      // An empty reading is skipped, so it does not turn into a zero, and one for which the
      // rounding gives null keeps its text.
      if (row[field]) row[field] = roundStringNumber(row[field], places, 3) ?? row[field]
    }
  }
  return rows
}

/**
 * One depth above zero is enough. An empty text counts as 0 and a text that is no number as NaN,
 * so neither passes, and nor does an entered '0'.
 */
export const hasTreadDepth = ({ treadDepthOuter, treadDepthMiddle, treadDepthInner }: QuickInspectionRow) =>
  [treadDepthOuter, treadDepthMiddle, treadDepthInner].some(depth => Number(depth) > 0)

/** The whole inspection, which every save writes. */
interface Inspection {
  rows: readonly QuickInspectionRow[]
  photos: readonly InspectionPhoto[]
}

/**
 * A caller that has a transaction passes its queries as `on`, as completing and pausing do, so
 * that the sheet is stored or dropped together with their own steps.
 */
export const SaveDetails = ({ rows, photos }: Inspection, on?: Queries) =>
  transaction(async tx => {
    await saveInspectionPhotos(currentJob().id, photos, 'Quick Inspect', tx)
    await ProcessQuickInspections(currentJob().id, rows, cells, tx)
  }, on)

const CheckForWorkitems = async (jobId: string, tx: Queries) =>
  (await one(
    tx.selectFrom('workitems').select('id').where('jobid', '=', jobId).limit(1),
    failure('CheckForWorkItems', 'Failed to query workitems', 201, 'quickinspect'),
  )) !== null

/**
 * Completes an inspection, which goes to the server together with its audit. Gives false if the job has no work, and
 * leaves the inspection open.
 */
export const completeAuditInspection = (inspection: Inspection, on?: Queries) =>
  transaction(async tx => {
    // The sheet is saved before the check, so that work which exists only in this sheet counts as
    // well.
    await SaveDetails(inspection, tx)
    const jobId = currentJob().id
    if (!(await CheckForWorkitems(jobId, tx))) return false
    await recordInspection('quick', 'complete', tx)
    await PauseQuickInspectAudit(jobId, tx)
    return true
  }, on)

/**
 * Unlike completing, this does not ask for any work, so an inspection can be paused before
 * anything has been entered.
 */
export const pauseAuditInspection = (inspection: Inspection, on?: Queries) =>
  transaction(async tx => {
    await SaveDetails(inspection, tx)
    await recordInspection('quick', 'paused', tx)
    await PauseQuickInspectAudit(currentJob().id, tx)
  }, on)

export async function cancelAuditInspection() {
  await transaction(tx => cancelAuditJob(currentJob().id, tx))
  // Logged after the transaction, so a cancellation that failed is not reported as done.
  await logInfo({
    file: 'quickinspect',
    location: 'cancel child audit job confirm',
    description: `Cancelled job ${currentJob().id} (awaiting upload)`,
    details: 'Inspection',
  })
}
