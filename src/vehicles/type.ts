import { device, session } from '@/device/stores'
import { wholeNumber, type Id } from '@/database/text'
import { GetAllVehicleTypes, GetFullVehicleTypeSettings } from '@/reference/vehicleTypes'
import type { CompanySettings } from '@/server/companySettings'
import { inPassing } from '@/server/failures'

export interface CurrentVehicleType {
  vehicleTypeId: number
  vehicleTypeName: string
}

/** By it the wheels of the job are checked. */
export const currentVehicleType = () =>
  JSON.parse(session.get('currentVehicleType') ?? 'null') as CurrentVehicleType | null

export function setCurrentVehicleType(type: CurrentVehicleType | null) {
  if (type) session.set('currentVehicleType', JSON.stringify(type))
  else session.remove('currentVehicleType')
}

export type FieldRulesOfType = NonNullable<Awaited<ReturnType<typeof GetFullVehicleTypeSettings>>>

/** Null where none are in force. */
export const currentFieldRules = ({ EnableVehicleTypes }: CompanySettings) =>
  GetFullVehicleTypeSettings(currentVehicleType(), EnableVehicleTypes === true)

/** Those that can be chosen, and which of them the job has, or the device. */
export async function listVehicleTypes(ofJob: Id = null) {
  const types = ((await inPassing(GetAllVehicleTypes())) ?? []).map(type => ({
    value: type.vehicleTypeId!,
    text: type.vehicleTypeName ?? '',
  }))
  const id = wholeNumber(ofJob) ?? wholeNumber(device.get('DefaultVehicleType'))
  return { types, id, chosen: types.find(({ value }) => value === id) ?? null }
}

/** The screens of the job's wheels go by the one that is chosen. */
export async function readVehicleTypes(ofJob: Id, { EnableVehicleTypes }: CompanySettings) {
  if (!EnableVehicleTypes) return { types: [], chosen: null }
  const { types, id, chosen } = await listVehicleTypes(ofJob)
  setCurrentVehicleType(id === null ? null : { vehicleTypeId: id, vehicleTypeName: chosen?.text ?? '' })
  return { types, chosen }
}
