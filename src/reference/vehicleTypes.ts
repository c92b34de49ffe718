/*
 * Stores and reads two lists that come from the server: vehicle types with their rules for wheel
 * fields, and the reasons a fitter can give with a status update. Each writer describes how one
 * server record becomes one row, with ids and names required. The readers filter the same tables,
 * and reasonReader produces one reader per status, also for use in other modules.
 */
import { database, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { timedFailure } from '@/database/log'
import { allDecoded, oneDecoded, orNull } from '@/database/query'
import { requiredId, wholeWriter, requiredText } from '@/database/rows'
import { wholeNumber, type Id } from '@/database/text'
import type { StatusReason, VehicleType } from '@/server/pulls'

/** The rules of a vehicle type for the fields of a wheel, by column. 0 means required, 1 optional, 2 hidden. */
const fields = {
  Barcode: 'Barcode',
  Brand: 'Brand',
  NewOrRemould: 'NewOrRemould',
  Pattern: 'Pattern',
  Pressure: 'Pressure',
  Regrooved: 'Regrooved',
  SerialNumber: 'SerialNumber',
  Size: 'Size',
  ThirtyMinReTorque: 'ThirtyMinReTorque',
  TorqueTagNumber: 'TorqueTagNumber',
  TorqueWrenchNumber: 'TorqueWrenchNumber',
  TorquedTo: 'TorquedTo',
  TreadDepthInner: 'TreadDepthInner',
  TreadDepthMiddle: 'TreadDepthMiddle',
  TreadDepthOuter: 'TreadDepthOuter',
  WheelRemoved: 'WheelRemoved',
  DamageSize: 'DamageSize',
  DamageReason: 'DamageReason',
  TyreCondition: 'TyreCondition',
  TyreServiceable: 'TyreServiceable',
  loadIndex: 'Load',
  speedRating: 'Speed',
  dotCode: 'DotNo',
  plyRating: 'PlyRating',
  pressureAfter: 'PressureAfter',
  RepairType: 'RepairType',
} as const

/**
 * The keys of fields name the columns and the values name the server's fields, so column loadIndex
 * is filled from type.Load. Keys and values of one object come in the same order, which keeps
 * columns and row aligned. A new rule therefore needs one entry in fields and a column of the same
 * name in the table.
 */
export const StoreVehicleTypes = wholeWriter({
  location: 'StoreVehicleTypes',
  table: 'cache_vehicletypes',
  columns: ['vehicleTypeId', 'vehicleTypeName', ...(Object.keys(fields) as (keyof typeof fields)[])],
  // The first two values must stay first, as in columns, with the rules after them.
  row: (type: VehicleType) => [
    requiredId(type.VehicleTypeId),
    requiredText(type.VehicleTypeName),
    ...Object.values(fields).map(field => wholeNumber(type[field])),
  ],
})

export const StoreStatusUpdateReasons = wholeWriter({
  location: 'StoreStatusUpdateReasons',
  table: 'cache_statusupdatereasons',
  columns: ['reasonId', 'reasonContent', 'statusTypeId'],
  // The status id is passed on as it came. It is what reasonReader filters by, so a reason without
  // one is found by no reader.
  row: (reason: StatusReason) => [
    requiredId(reason.ReasonId),
    requiredText(reason.ReasonName),
    reason.AssociatedStatusTypeId,
  ],
})

/** Gives the operation that reads the reasons for one of the fitter's reports, or null. */
export const reasonReader =
  (statusTypeId: number, location: string, subject: string) =>
  async (on: Queries = database) =>
    orNull(
      await allDecoded(
        on.selectFrom('cache_statusupdatereasons').selectAll().where('statusTypeId', '=', statusTypeId),
        timedFailure(location, `Failed to get status update reasons for ${subject}`),
      ),
    )

/**
 * The location and the subject serve only the failure message. The status alone decides which rows
 * are read.
 */
export const GetStatusUpdateReasons_Eta = reasonReader(
  JobStatus.EtaToSite,
  'GetStatusUpdateReasons_Eta',
  'ETA status update',
)

export const GetAllVehicleTypes = (on: Queries = database) =>
  allDecoded(
    on.selectFrom('cache_vehicletypes').selectAll(),
    timedFailure('GetAllVehicleTypes', 'Failed to get vehicle types'),
  )

/** Gives the rules for the job's vehicle type. Null where the company uses no types, or does not know this one. */
export async function GetFullVehicleTypeSettings(
  vehicleType: { vehicleTypeId: Id } | null,
  vehicleTypesEnabled: boolean,
  on: Queries = database,
) {
  // Both cases are answered without touching the database: the feature is off, or the job has no
  // vehicle type.
  if (!vehicleTypesEnabled || !vehicleType) return null
  // This only builds the query. It runs when oneDecoded gets it.
  const type = on
    .selectFrom('cache_vehicletypes')
    .selectAll()
    .where('vehicleTypeId', '=', wholeNumber(vehicleType.vehicleTypeId))
  return oneDecoded(type, timedFailure('GetFullVehicleTypeSettings', 'Failed to get vehicle type'))
}
