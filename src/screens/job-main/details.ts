import { database, type Queries } from '@/database/connection'
import { failure } from '@/database/log'
import { oneDecoded } from '@/database/query'
import { encodeText, flagOf, wholeNumber } from '@/database/text'
import { currentJob } from '@/jobs/currentJob'
import type { GetTabletJobById } from '@/jobs/lookups'
import { changeJob, SetJobIsLabour, UpdateJobVehicleType } from '@/jobs/updates'
import { setCurrentVehicleType, type CurrentVehicleType } from '@/vehicles/type'

type Row = NonNullable<Awaited<ReturnType<typeof GetTabletJobById>>>

const textFields = ['ordernumber', 'thirdpartyref', 'fitternotes'] as const
const rateFields = ['dayrate', 'nightrate', 'sitecharge', 'adminfee'] as const

export type Rate = (typeof rateFields)[number]

/** What the fitter enters about the job as a whole, in the form that the fields show. */
export type Details = Record<(typeof textFields)[number], string> &
  Record<Rate, boolean> & {
    mileage: string
    /** The fitter has said that the vehicle's mileage can't be read. */
    mileagenotavailable: boolean
    isLabour: boolean
  }

const buildRecord = <Key extends string, Value>(keys: readonly Key[], valueOf: (key: Key) => Value) =>
  Object.fromEntries(keys.map(key => [key, valueOf(key)])) as Record<Key, Value>

/** A stored mileage of -1 means that none was entered. */
function mileageOf({ mileage }: Row): string {
  const text = String(mileage ?? '')
  return text === '-1' ? '' : text
}

export const detailsOf = (job: Row): Details => ({
  ...buildRecord(textFields, key => job[key] ?? ''),
  ...buildRecord(rateFields, key => job[key] === 'true'),
  mileage: mileageOf(job),
  mileagenotavailable: job.mileagenotavailable === 'true',
  isLabour: job.rates_LabourCharge === 'true',
})

const storeFields = (fields: Parameters<typeof changeJob>[1], location: string, on: Queries = database) =>
  changeJob(currentJob().id, fields, failure(location, 'Failed to save the details of the job', 202, 'job-main'), on)

/**
 * Gives the whole number at the start of what is being typed, or an empty text. A point, a comma or a space before
 * three digits separates thousands, as on the vehicle's own display.
 */
export function readTypedMileage(typed: string | number | null): string {
  const mileage = wholeNumber(String(typed ?? '').replace(/[., ](?=\d{3}(?!\d))/g, ''))
  return mileage === null ? '' : String(Math.min(mileage, 2_147_483_648))
}

/** Gives the mileage that is stored. An empty text means none. */
export function checkMileage(typed: string): string {
  const mileage = Math.round(Number(typed))
  return mileage > 0 ? String(Math.min(mileage, 9_999_999)) : ''
}

export const storeMileage = (mileage: string, isUnavailable: boolean) =>
  storeFields({ mileage, mileagenotavailable: flagOf(isUnavailable) }, 'input_details_mileage on change')

export const storeReferences = ({ ordernumber, thirdpartyref }: Pick<Details, 'ordernumber' | 'thirdpartyref'>) =>
  storeFields(
    { ordernumber: encodeText(ordernumber), thirdpartyref: encodeText(thirdpartyref) },
    'button_details_save on click',
  )

export async function GetFitterNotes(): Promise<string> {
  const job = await oneDecoded(
    database.selectFrom('jobs').select('fitternotes').where('id', '=', currentJob().id),
    failure('GetFitterNotes', 'Failed to read the notes of the job', 203, 'job-main'),
  )
  return job?.fitternotes ?? ''
}

export const storeNotes = (notes: string, tx: Queries) =>
  storeFields({ fitternotes: encodeText(notes) }, 'button_fitternotes_save on click', tx)

export const storeRates = (details: Record<Rate, boolean>) =>
  storeFields(
    buildRecord(rateFields, key => flagOf(details[key])),
    'modal_ratesandcharges on approve',
  )

export const storeLabour = (isLabour: boolean) => SetJobIsLabour(currentJob().id, isLabour)

export async function ChangeVehicleType(type: CurrentVehicleType) {
  await UpdateJobVehicleType(currentJob().id, type.vehicleTypeId)
  setCurrentVehicleType(type)
}
