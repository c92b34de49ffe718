import { database, type Queries } from '@/database/connection'
import { failure } from '@/database/log'
import { oneDecoded } from '@/database/query'
import { encodeText, flagOf, wholeNumber } from '@/database/text'
import { currentJob } from '@/jobs/currentJob'
import type { GetTabletJobById } from '@/jobs/lookups'
import { changeJob, SetJobIsLabour, UpdateJobVehicleType } from '@/jobs/updates'
import { setCurrentVehicleType, type CurrentVehicleType } from '@/vehicles/type'

type Row = NonNullable<Awaited<ReturnType<typeof GetTabletJobById>>>

const texts = ['ordernumber', 'thirdpartyref', 'fitternotes'] as const
const rates = ['dayrate', 'nightrate', 'sitecharge', 'adminfee'] as const

export type Rate = (typeof rates)[number]

/** What the fitter enters of the job as a whole, as its fields show it. */
export type Details = Record<(typeof texts)[number], string> &
  Record<Rate, boolean> & {
    mileage: string
    /** There is none to be read. */
    mileagenotavailable: boolean
    isLabour: boolean
  }

const picked = <Key extends string, Value>(keys: readonly Key[], valueOf: (key: Key) => Value) =>
  Object.fromEntries(keys.map(key => [key, valueOf(key)])) as Record<Key, Value>

export const detailsOf = (job: Row): Details => ({
  ...picked(texts, key => job[key] ?? ''),
  ...picked(rates, key => job[key] === 'true'),
  mileage: [null, '', '-1'].includes(job.mileage === null ? null : String(job.mileage)) ? '' : String(job.mileage),
  mileagenotavailable: job.mileagenotavailable === 'true',
  isLabour: job.rates_LabourCharge === 'true',
})

const store = (fields: Parameters<typeof changeJob>[1], location: string, on: Queries = database) =>
  changeJob(currentJob().id, fields, failure(location, 'Failed to save the details of the job', 202, 'job-main'), on)

/**
 * Of what is being typed, the whole number that it begins with. What stands before three digits parts thousands, as on
 * the vehicle's own display.
 */
export function typedMileage(typed: string | number | null): string {
  const mileage = wholeNumber(String(typed ?? '').replace(/[., ](?=\d{3}(?!\d))/g, ''))
  return mileage === null ? '' : String(Math.min(mileage, 2_147_483_648))
}

/** The mileage that is kept; none is an empty text. */
export function checkMileage(typed: string): string {
  const mileage = Math.round(Number(typed))
  return mileage > 0 ? String(Math.min(mileage, 9_999_999)) : ''
}

export const storeMileage = (mileage: string, isUnavailable: boolean) =>
  store({ mileage, mileagenotavailable: flagOf(isUnavailable) }, 'input_details_mileage on change')

export const storeReferences = ({ ordernumber, thirdpartyref }: Pick<Details, 'ordernumber' | 'thirdpartyref'>) =>
  store(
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
  store({ fitternotes: encodeText(notes) }, 'button_fitternotes_save on click', tx)

export const storeRates = (details: Record<Rate, boolean>) =>
  store(
    picked(rates, key => flagOf(details[key])),
    'modal_ratesandcharges on approve',
  )

export const storeLabour = (isLabour: boolean) => SetJobIsLabour(currentJob().id, isLabour)

export async function ChangeVehicleType(type: CurrentVehicleType) {
  await UpdateJobVehicleType(currentJob().id, type.vehicleTypeId)
  setCurrentVehicleType(type)
}
