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
import { GetAssignedAllocatedTyreStockByJobId } from '@/stock/vanStockReads'
import { currentFieldRules } from '@/vehicles/type'
import { UpdateUnassignedWorkItemsCounter } from './job'
import type { jobMainTexts } from './texts'

export interface MissingFields {
  wheelPosition: string
  /** What is said of each. */
  fields: string[]
}

/** What the fitter has to do before the job can be completed. */
export type Refusal =
  /** One of the screen's texts. */
  | { text: Extract<keyof typeof jobMainTexts.english, `warning_oncomplete_${string}`> }
  | { alert: string }
  /** It is marked where it belongs. */
  | { missing: 'registration' | 'mileage' }
  | { missingFields: MissingFields[] }

type Value = string | number | null

const hasNone = (value: Value) => value === null || value === ''
const noNumber = (value: Value) => hasNone(value) || value === 0
const noText = (value: Value) => hasNone(value) || String(value).toLowerCase() === 'null'

type Setting = Extract<keyof Schema['cache_vehicletypes'], string>

/** What a vehicle type can make mandatory for completion, in the order in which it is told. */
const mandatory: [Setting, (item: WorkItem) => boolean, string][] = [
  ['Size', item => noNumber(item.tyresizeid), 'Size Missing'],
  ['Brand', item => item.tyrebrandid === null, 'Brand Missing'],
  ['Pattern', item => item.tyrepatternid === null, 'Pattern Missing'],
  ['NewOrRemould', item => item.isnew === 'false' && item.isremould === 'false', 'New or Remould Not Selected'],
  ['SerialNumber', item => noText(item.serialnumber), 'Serial Number Missing'],
  ['TreadDepthOuter', item => noNumber(item.treaddepthouter), 'Tread Depth Outer Missing'],
  ['TreadDepthMiddle', item => noNumber(item.treaddepthmiddle), 'Tread Depth Middle Missing'],
  ['TreadDepthInner', item => noNumber(item.treaddepthinner), 'Tread Depth Inner Missing'],
  ['Pressure', item => noNumber(item.pressure) && item.workitemtypeid !== WorkItemType.TyreRemoval, 'Pressure Missing'],
  ['Barcode', item => noText(item.barcode), 'Barcode Missing'],
  ['TorqueTagNumber', item => noText(item.torquetag), 'Torque Tag Number Missing'],
  ['TorqueWrenchNumber', item => noText(item.torquewrenchnumber), 'Torque Wrench Number Missing'],
]

const alerted = (text: string): Failure => ({
  ...failure('AllRequiredDataEntered', text, 203, 'job-main'),
  alert: text,
})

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
    alerted('Failed to read signatures for current job'),
  )
  if (!job) throw new Error(`The device holds no job ${jobId}`)
  return { ...job, isLabour: job.rates_LabourCharge === 'true', inspection: inspectionOf(job) }
}

interface Checked {
  jobId: string
  settings: CompanySettings
  /** One that was taken on this visit and is not stored yet. */
  hasRegistrationPhoto: boolean
}

type Check = (checked: Checked) => Promise<Refusal | null>

const lacksMileage = ({ mileage, mileagenotavailable }: { mileage: Value; mileagenotavailable: string | null }) =>
  noNumber(mileage) && (mileagenotavailable || 'false') === 'false'

export const AllRequiredDataEntered: Check = async ({ jobId, settings, hasRegistrationPhoto }) => {
  const { isLabour, inspection, ...job } = await readJob(jobId)
  if (await UpdateUnassignedWorkItemsCounter(jobId, currentJob().vehicle!.wheelPositions))
    return { text: 'warning_oncomplete_notallassigned' }

  const needsPhoto = settings.AdditionalPhotosEnabled && settings.AdditionalPhotosMandatory && !inspection && !isLabour
  if (needsPhoto && !hasRegistrationPhoto && !(await GetRegPhotoDetailsByJob(jobId))?.image)
    return { missing: 'registration' }

  if (!isLabour) {
    const work = await all(
      database.selectFrom('workitems').select('completeddate').where('jobid', '=', jobId),
      alerted('Failed to read completion dates for work items'),
    )
    if (!work.length) return { text: 'warning_oncomplete_noworkitems' }
    if (!work.every(isCompleted)) return { text: 'warning_oncomplete_notallcomplete' }
  }
  if (inspection) return null
  if (lacksMileage(job)) return { missing: 'mileage' }
  const isSigned = !hasNone(job.signaturestimestamp) && (isLabour || !hasNone(job.fittersignatureimage))
  return isSigned ? null : { text: 'warning_oncomplete_nosignatures' }
}

export const ValidateRetorqueTimestamps: Check = async ({ jobId, settings }) => {
  const wheel = settings.RetorqueValidation ? await wheelToRetorque(jobId) : null
  return wheel === null
    ? null
    : {
        alert: `Unable to complete job. 30 Minutes must pass due to the 30 Min Re-torque set against position ${wheel}`,
      }
}

const isInspectionWork = ({ workitemtypeid }: WorkItem) =>
  workitemtypeid === WorkItemType.QuickInspection || workitemtypeid === WorkItemType.FullInspection

const ValidateVehicleTypeAndWorkitems: Check = async ({ jobId, settings }) => {
  const { inspection, isLabour } = await readJob(jobId)
  if (inspection || isLabour) return null
  const rules = await currentFieldRules(settings)
  if (!rules) return null
  const asked = mandatory.filter(([setting]) => rules[setting] === 0)
  const missingFields = ((await GetWorkitemsByJobId(jobId)) ?? [])
    .filter(item => item.isparent === 'true' && !isInspectionWork(item))
    .map(item => ({
      wheelPosition: item.wheelposition ?? '',
      fields: asked.filter(([, isMissing]) => isMissing(item)).map(([, , said]) => said),
    }))
    .filter(({ fields }) => fields.length)
  return missingFields.length ? { missingFields } : null
}

/** One report is enough where each wheel has its work. */
export const ValidateTyreReport: Check = async ({ jobId, settings }) => {
  if (!settings.TyreReportEnabled || (await readJob(jobId)).TyreReportMandatory !== 'true') return null
  const { wheelPositions } = currentJob().vehicle!
  const work = await GetTyreReportDetailsByPositionsAndJob(wheelPositions, jobId)
  const isReport = ({ workitemtypeid, treaddepthinner, treaddepthmiddle, treaddepthouter }: WorkItem) =>
    workitemtypeid === WorkItemType.QuickInspection ||
    ![treaddepthinner, treaddepthmiddle, treaddepthouter].some(noNumber)
  return work.length === wheelPositions.length && work.some(isReport)
    ? null
    : { alert: 'Tyre Report Incomplete. Please complete a tyre report on all outstanding wheel positions.' }
}

/** In this order; the first that fails ends the completion. */
const checks = [AllRequiredDataEntered, ValidateRetorqueTimestamps, ValidateVehicleTypeAndWorkitems, ValidateTyreReport]

export async function firstRefusal(checked: Checked): Promise<Refusal | null> {
  for (const check of checks) {
    const refusal = await check(checked)
    if (refusal) return refusal
  }
  return null
}

/** With live stock each fitted tyre comes from the van. */
export async function ValidateFittedStock(jobId: string): Promise<Refusal | null> {
  const fitted = await GetFitWorkItemsForJob(jobId)
  const stock = [...(await GetAssignedAllocatedTyreStockByJobId(jobId)), ...(await GetFittedCasingsByJobId(jobId))]
  const unmatched = fitted
    .map(({ wheelposition }) => wheelposition)
    .filter(position => !stock.some(({ wheelPosition }) => wheelPosition === position))
  return unmatched.length
    ? { alert: `A Tyre Stock Item Must be Allocated for wheel position(s) ${unmatched.join(' ')}.` }
    : null
}
