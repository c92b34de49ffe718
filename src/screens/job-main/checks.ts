/*
 * Decides whether a job may be completed, and if not, what the fitter has to do first.
 * firstRefusal hands the same job, settings and photo flag to one check after another and stops at
 * the first refusal; null means that nothing stands in the way. The checks read the job afresh
 * from the database and take the wheels from the current job, so its vehicle has to be set before
 * they run. ValidateFittedStock stands apart from that list and is called on its own. A failed
 * read throws and does not count as a pass.
 */
import { database } from '@/database/connection'
import { WorkItemType } from '@/database/kinds'
import { failure, type Failure } from '@/database/log'
import { all, one } from '@/database/query'
import type { Schema } from '@/database/schema/schema'
import { currentJob } from '@/jobs/currentJob'
import { inspectionOf } from '@/jobs/kind'
import { GetRegPhotoDetailsByJob } from '@/jobs/photos'
import { wheelToRetorque } from '@/jobs/rollUps'
import { isCompleted } from '@/jobs/wheelWork'
import {
  GetFitWorkItemsForJob,
  GetTyreReportDetailsByPositionsAndJob,
  GetWorkitemsByJobId,
  type WorkItem,
} from '@/jobs/workItems'
import type { CompanySettings } from '@/server/companySettings'
import { GetFittedCasingsByJobId } from '@/stock/casings'
import { isEarlierWork } from '@/stock/earlierWork'
import { GetAssignedAllocatedTyreStockByJobId } from '@/stock/vanStockReads'
import { currentFieldRules } from '@/vehicles/type'
import { UpdateUnassignedWorkItemsCounter } from './job'
import type { jobMainTexts } from './texts'

/**
 * Stands for one work item, so a wheel with two incomplete items appears twice.
 */
export interface MissingFields {
  wheelPosition: string
  /** The texts that tell the fitter what is missing. */
  fields: string[]
}

/** What the fitter has to do before the job can be completed. */
export type Refusal =
  /** The key of one of the screen's texts. */
  | { text: Extract<keyof typeof jobMainTexts.english, `warning_oncomplete_${string}`> }
  | { alert: string }
  /** The screen marks the field or the photo. */
  | { missing: 'registration' | 'mileage' }
  | { missingFields: MissingFields[] }

type Value = string | number | null

/**
 * Zero is not empty here; isEmptyNumber adds it for the fields where 0 means that nothing was
 * entered.
 */
const isEmpty = (value: Value) => value === null || value === ''
/**
 * A negative number counts as entered, so a mileage of -1 passes.
 */
const isEmptyNumber = (value: Value) => isEmpty(value) || value === 0
/**
 * The word null stored as text, in upper or lower case, counts as missing too.
 */
const isEmptyText = (value: Value) => isEmpty(value) || String(value).toLowerCase() === 'null'

/**
 * Ties the settings to the columns of the table, so a misspelt name in the list below is a type
 * error.
 */
type Setting = Extract<keyof Schema['cache_vehicletypes'], string>

/** The fields that a vehicle type can make mandatory, in the order in which the fitter reads what is missing. */
const fieldChecks: [setting: Setting, isMissing: (item: WorkItem) => boolean, text: string][] = [
  ['Size', item => isEmptyNumber(item.tyresizeid), 'Size Missing'],
  ['Brand', item => item.tyrebrandid === null, 'Brand Missing'],
  ['Pattern', item => item.tyrepatternid === null, 'Pattern Missing'],
  ['NewOrRemould', item => item.isnew === 'false' && item.isremould === 'false', 'New or Remould Not Selected'],
  ['SerialNumber', item => isEmptyText(item.serialnumber), 'Serial Number Missing'],
  ['TreadDepthOuter', item => isEmptyNumber(item.treaddepthouter), 'Tread Depth Outer Missing'],
  ['TreadDepthMiddle', item => isEmptyNumber(item.treaddepthmiddle), 'Tread Depth Middle Missing'],
  ['TreadDepthInner', item => isEmptyNumber(item.treaddepthinner), 'Tread Depth Inner Missing'],
  [
    'Pressure',
    item => isEmptyNumber(item.pressure) && item.workitemtypeid !== WorkItemType.TyreRemoval,
    'Pressure Missing',
  ],
  ['Barcode', item => isEmptyText(item.barcode), 'Barcode Missing'],
  ['TorqueTagNumber', item => isEmptyText(item.torquetag), 'Torque Tag Number Missing'],
  ['TorqueWrenchNumber', item => isEmptyText(item.torquewrenchnumber), 'Torque Wrench Number Missing'],
]

/**
 * Gives a failed read the same text for the failure and for the alert.
 */
const failureWithAlert = (text: string): Failure => ({
  ...failure('AllRequiredDataEntered', text, 203, 'job-main'),
  alert: text,
})

/**
 * Reads what the checks need to know about the job, and adds whether it is labour or an
 * inspection, on which most exemptions depend.
 */
async function readJob(jobId: string) {
  const job = await one(
    database
      .selectFrom('jobs')
      .select([
        'jobtypeid',
        'isIndividualAudit',
        'rates_LabourCharge',
        'mileage',
        'mileagenotavailable',
        'signaturestimestamp',
        'fittersignatureimage',
        'TyreReportMandatory',
      ])
      .where('id', '=', jobId),
    failureWithAlert('Failed to read signatures for current job'),
  )
  // A missing job is an error and no refusal, since there is nothing that the fitter could fill
  // in.
  if (!job) throw new Error(`The device holds no job ${jobId}`)
  // Just the text 'true' makes a labour job; null does not.
  return { ...job, isLabour: job.rates_LabourCharge === 'true', inspection: inspectionOf(job) }
}

interface Checked {
  jobId: string
  settings: CompanySettings
  /** True if one was taken on this visit, which may not be stored yet. */
  hasRegistrationPhoto: boolean
}

/**
 * Gives null if the check passes or does not apply to the job.
 */
type Check = (checked: Checked) => Promise<Refusal | null>

/**
 * A null in mileagenotavailable reads as 'false'. So a mileage of 0 with null is lacking, while 0
 * with 'true' is accepted.
 */
const lacksMileage = ({ mileage, mileagenotavailable }: { mileage: Value; mileagenotavailable: string | null }) =>
  isEmptyNumber(mileage) && (mileagenotavailable || 'false') === 'false'

/**
 * Goes from the work at the wheels to the signatures, and gives the first thing missing. Labour
 * jobs skip the photo, the work and the signature image; inspections skip the photo and end before
 * the mileage.
 */
export const AllRequiredDataEntered: Check = async ({ jobId, settings, hasRegistrationPhoto }) => {
  const { isLabour, inspection, ...job } = await readJob(jobId)
  // Comes before the exemptions, so that work without a wheel stops labour jobs and inspections
  // too. Any count but 0 refuses.
  if (await UpdateUnassignedWorkItemsCounter(jobId, currentJob().vehicle!.wheelPositions))
    return { text: 'warning_oncomplete_notallassigned' }

  const needsPhoto = settings.AdditionalPhotosEnabled && settings.AdditionalPhotosMandatory && !inspection && !isLabour
  // The photo of this visit is asked about first, because it may not be in the database yet. A
  // stored row without an image counts as no photo.
  if (needsPhoto && !hasRegistrationPhoto && !(await GetRegPhotoDetailsByJob(jobId))?.image)
    return { missing: 'registration' }

  if (!isLabour) {
    const work = await all(
      database.selectFrom('workitems').select('completeddate').where('jobid', '=', jobId),
      failureWithAlert('Failed to read completion dates for work items'),
    )
    // Has to come before the next line, since every gives true for an empty list and a job without
    // work would pass as finished.
    if (!work.length) return { text: 'warning_oncomplete_noworkitems' }
    if (!work.every(isCompleted)) return { text: 'warning_oncomplete_notallcomplete' }
  }
  // Inspections need neither mileage nor signatures, but their work has been checked above.
  if (inspection) return null
  if (lacksMileage(job)) return { missing: 'mileage' }
  // A labour job is signed once it has the time of the signatures; other jobs need the fitter's
  // image as well.
  const isSigned = !isEmpty(job.signaturestimestamp) && (isLabour || !isEmpty(job.fittersignatureimage))
  return isSigned ? null : { text: 'warning_oncomplete_nosignatures' }
}

/**
 * With the setting off no wheel is looked up. Otherwise wheelToRetorque finds the wheel that still
 * has to wait, and null means there is none.
 */
export const ValidateRetorqueTimestamps: Check = async ({ jobId, settings }) => {
  const wheel = settings.RetorqueValidation ? await wheelToRetorque(jobId) : null
  if (wheel === null) return null
  return {
    alert: `Unable to complete job. 30 Minutes must pass due to the 30 Min Re-torque set against position ${wheel}`,
  }
}

/**
 * Inspections fit no tyre, so the mandatory tyre fields are not asked of them.
 */
const isInspectionWork = ({ workitemtypeid }: WorkItem) =>
  workitemtypeid === WorkItemType.QuickInspection || workitemtypeid === WorkItemType.FullInspection

const ValidateVehicleTypeAndWorkitems: Check = async ({ jobId, settings }) => {
  const { inspection, isLabour } = await readJob(jobId)
  if (inspection || isLabour) return null
  const rules = await currentFieldRules(settings)
  if (!rules) return null
  // A 0 in the rules makes the field mandatory; 1 and null leave it optional.
  const mandatory = fieldChecks.filter(([setting]) => rules[setting] === 0)
  // No items means nothing to refuse here. AllRequiredDataEntered runs earlier and has already
  // stopped such a job.
  const work = (await GetWorkitemsByJobId(jobId)) ?? []
  // Looks at parent items alone and keeps those that lack something. With serial number and outer
  // depth mandatory, an item at A1 that has neither gives one entry: A1 with the two texts, in the
  // order of fieldChecks.
  const missingFields = work
    .filter(item => item.isparent === 'true' && !isInspectionWork(item))
    .map(item => ({
      wheelPosition: item.wheelposition ?? '',
      fields: mandatory.filter(([, isMissing]) => isMissing(item)).map(([, , text]) => text),
    }))
    .filter(({ fields }) => fields.length)
  return missingFields.length ? { missingFields } : null
}

/** Each wheel needs work of its own, but a tyre report at one of them is enough. */
export const ValidateTyreReport: Check = async ({ jobId, settings }) => {
  // The job is read only if the company uses tyre reports, and it has to ask for one itself.
  if (!settings.TyreReportEnabled || (await readJob(jobId)).TyreReportMandatory !== 'true') return null
  const { wheelPositions } = currentJob().vehicle!
  const work = await GetTyreReportDetailsByPositionsAndJob(wheelPositions, jobId)
  // A quick inspection is a report as it stands. Other work, a full inspection included, needs all
  // three depths, and a depth of 0 counts as missing.
  const isReport = ({ workitemtypeid, treaddepthinner, treaddepthmiddle, treaddepthouter }: WorkItem) =>
    workitemtypeid === WorkItemType.QuickInspection ||
    ![treaddepthinner, treaddepthmiddle, treaddepthouter].some(isEmptyNumber)
  // Two wheels with one row between them fail on the length, 1 against 2, even if that row is a
  // full report.
  if (work.length === wheelPositions.length && work.some(isReport)) return null
  return { alert: 'Tyre Report Incomplete. Please complete a tyre report on all outstanding wheel positions.' }
}

/** They run in this order, and the first refusal ends the completion. */
const checks = [AllRequiredDataEntered, ValidateRetorqueTimestamps, ValidateVehicleTypeAndWorkitems, ValidateTyreReport]

/**
 * An error in a check leaves the loop and reaches the caller, so a job that can't be read is not
 * taken for complete.
 */
export async function firstRefusal(checked: Checked): Promise<Refusal | null> {
  // One at a time, since a later check may build on an earlier one, and the fitter should read one
  // refusal.
  for (const check of checks) {
    const refusal = await check(checked)
    if (refusal) return refusal
  }
  return null
}

/** For companies with live stock: checks that each tyre that was fitted here is one of the van's. */
export async function ValidateFittedStock(jobId: string): Promise<Refusal | null> {
  // Tyres that count as earlier work are left out, as they need no stock from this van.
  const fitted = (await GetFitWorkItemsForJob(jobId)).filter(item => !isEarlierWork(item))
  // Stock and casings are pooled, since either of them accounts for a fitted tyre.
  const stock = [...(await GetAssignedAllocatedTyreStockByJobId(jobId)), ...(await GetFittedCasingsByJobId(jobId))]
  // The wheel position alone decides the match. Tyres fitted at A1, A2 and B1 with stock at A1 and
  // a casing at B1 leave A2.
  const unmatched = fitted
    .map(({ wheelposition }) => wheelposition)
    .filter(position => !stock.some(({ wheelPosition }) => wheelPosition === position))
  if (!unmatched.length) return null
  return { alert: `A Tyre Stock Item Must be Allocated for wheel position(s) ${unmatched.join(' ')}.` }
}
