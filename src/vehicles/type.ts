import { device, session } from '@/device/stores'
import { wholeNumber, type Id } from '@/database/text'
import { GetAllVehicleTypes, GetFullVehicleTypeSettings } from '@/reference/vehicleTypes'
import type { CompanySettings } from '@/server/companySettings'
import { nullIfFailed } from '@/server/failures'

export interface CurrentVehicleType {
  vehicleTypeId: number
  vehicleTypeName: string
}

/** The type decides which fields a wheel must have. */
export const currentVehicleType = () =>
  JSON.parse(session.get('currentVehicleType') ?? 'null') as CurrentVehicleType | null

export function setCurrentVehicleType(type: CurrentVehicleType | null) {
  if (type) session.set('currentVehicleType', JSON.stringify(type))
  else session.remove('currentVehicleType')
}

export type FieldRulesOfType = NonNullable<Awaited<ReturnType<typeof GetFullVehicleTypeSettings>>>

/** Null where the company has no rules for the type. */
export const currentFieldRules = ({ EnableVehicleTypes }: CompanySettings) =>
  GetFullVehicleTypeSettings(currentVehicleType(), EnableVehicleTypes === true)

/** Gives all types, and the chosen one: the job's, or the default from the settings. */
export async function listVehicleTypes(ofJob: Id = null) {
  const types = ((await nullIfFailed(GetAllVehicleTypes())) ?? []).map(type => ({
    value: type.vehicleTypeId!,
    text: type.vehicleTypeName ?? '',
  }))
  const id = wholeNumber(ofJob) ?? wholeNumber(device.get('DefaultVehicleType'))
  return { types, id, chosen: types.find(({ value }) => value === id) ?? null }
}

/** Reads the types and makes the chosen one the current one. */
export async function readVehicleTypes(ofJob: Id, { EnableVehicleTypes }: CompanySettings) {
  if (!EnableVehicleTypes) return { types: [], chosen: null }
  const { types, id, chosen } = await listVehicleTypes(ofJob)
  setCurrentVehicleType(id === null ? null : { vehicleTypeId: id, vehicleTypeName: chosen?.text ?? '' })
  return { types, chosen }
}
