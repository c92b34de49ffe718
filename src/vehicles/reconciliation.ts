import { localDateTimeText } from '@/device/clock'
import { database, transaction, whenCommitted, type Queries } from '@/database/connection'
import { failure, logInfo } from '@/database/log'
import { all, run } from '@/database/query'
import { encodeText, isServerId, wholeNumber, type Id } from '@/database/text'
import { currentJob } from '@/jobs/currentJob'
import { GetKorvelVehicleDetailsById, type KorvelVehicleRecord } from '@/server/vehicles'
import { CheckJobsForVehicleId, type TabletVehicleRecord } from './cache'
import { renameVehicle } from './current'
import { storeVehicle } from './download'

const registrationOf = ({ vrm, vehicleVRM }: KorvelVehicleRecord) => vrm ?? vehicleVRM ?? ''
const isSame = (stored: Id, sent: number | null) => sent !== null && wholeNumber(stored) === sent
const layoutOf = (text: string | null | undefined) => (text ?? '').toUpperCase()

/** Whether they differ. What counts as no value is each column's own affair. */
export function CompareDbVehicleToKorvelVehicle(held: TabletVehicleRecord, record: KorvelVehicleRecord): boolean {
  const agree =
    isSame(held.id, record.vehicleId) &&
    held.vrm === registrationOf(record) &&
    (held.make || null) === (record.make ?? null) &&
    isSame(held.fleetid, record.fleetId) &&
    isSame(held.companyid, record.companyId) &&
    held.companyname === (record.companyName ?? null) &&
    (held.fleetnumber || null) === (record.fleetNumber ?? null) &&
    held.istrailer === String(record.isTrailer) &&
    layoutOf(held.osvaxleconfig) === layoutOf(record.OsvAxleConfig)
  return !agree
}

/** Changes the rows that are there, and adds none: a vehicle is drawn from its text. */
async function UpdateAxles(axles: KorvelVehicleRecord['axles'], id: string, tx: Queries) {
  for (const { vehicleId, axleOrder, axleType, numTyres } of axles) {
    const axle = { vehicleid: String(vehicleId), axleType: axleType?.AxleTypeName ?? '', numWheels: numTyres }
    await run(
      tx.updateTable('cache_vehicleaxledata').set(axle).where('vehicleid', '=', id).where('axleOrder', '=', axleOrder),
      failure('UpdateAxles', `Failed to update axles for vehicle id: ${vehicleId}`, 205),
    )
  }
}

/** Puts the server's record, with its axles, in place of the device's, but for what is to be kept of that. */
async function UpdateVehicleById(record: KorvelVehicleRecord, tx: Queries, kept: Partial<TabletVehicleRecord> = {}) {
  const id = String(record.vehicleId)
  const companyname = encodeText(record.companyName ?? '')
  const hasOwnAxles = await storeVehicle(
    id,
    record,
    { companyname, mileage: null, active: null, ...kept },
    failure('UpdateVehicleById', 'Failed to update vehicle data', 205),
    tx,
  )
  if (!hasOwnAxles) await UpdateAxles(record.axles ?? [], id, tx)
}

/** The last other row of the vehicle. Only a registration and a server's id can tell that it is one. */
async function CheckForDupeVehicle(record: KorvelVehicleRecord): Promise<string | null> {
  const vrm = encodeText(registrationOf(record))
  if (!vrm) return null
  const same = await all(
    database.selectFrom('cache_vehicledata').select('id').where('vrm', '=', vrm).where('fleetid', '=', record.fleetId),
    failure('CheckForDupeVehicle', 'Failed to find duplicate vehicle', 205),
  )
  return same.findLast(({ id }) => isServerId(id) && !isSame(id, record.vehicleId))?.id ?? null
}

/** With its axles. */
async function DeleteDuplicateVehicle(vehicleId: string, tx: Queries) {
  await run(
    tx.deleteFrom('cache_vehicledata').where('id', '=', vehicleId),
    failure('DeleteDuplicateVehicle', `Failed to delete vehicle ${vehicleId}`, 205),
  )
  await run(
    tx.deleteFrom('cache_vehicleaxledata').where('vehicleid', '=', vehicleId),
    failure('DeleteDuplicateAxles', `Failed to delete axles for vehicle ${vehicleId}`, 205),
  )
}

/** The job goes over to the server's vehicle, and the open screen with it. */
export async function UpdateJobVehicleIdAndVrm(
  job: { id: string | null; vehicleid: Id },
  record: KorvelVehicleRecord,
  tx: Queries,
) {
  const vehicle = { vehicleid: record.vehicleId, vehiclevrm: encodeText(record.vehicleVRM ?? registrationOf(record)) }
  await run(
    tx.updateTable('jobs').set(vehicle).where('id', '=', job.id),
    failure('UpdateJobVehicleIdAndVrm', `Failed to update vehicle ID and VRM for job ${job.id}`, 205),
  )
  whenCommitted(() => {
    if (currentJob().id === job.id) renameVehicle(String(job.vehicleid), String(record.vehicleId))
  })
}

/** How the log knows a check. */
export interface Check {
  location: string
  /** Begins the last entry, where that says more. */
  end: string
}

export const log = ({ location }: Check, description: string, details = '') =>
  void logInfo({ file: 'datacommon', location, description, details })

const timed = (details: string) => `Time Stamp: ${localDateTimeText()}| ${details}`

type Answer = KorvelVehicleRecord | null
const isKnown = (answer: Answer): answer is KorvelVehicleRecord => answer !== null && answer.vehicleId > 0

/** Without its vehicle, a job that is still to be sent could not be opened again. */
const deleteUnlessNeeded = (vehicleId: string): Promise<boolean> =>
  transaction(async tx => {
    if ((await CheckJobsForVehicleId(tx)).some(job => String(job.vehicleId) === vehicleId)) return false
    await DeleteDuplicateVehicle(vehicleId, tx)
    return true
  })

/** Another row for the vehicle takes what the server has under its id, or goes. Gives whether that was the last entry. */
async function settleDuplicate(check: Check, id: string, record: KorvelVehicleRecord): Promise<boolean> {
  log(
    check,
    `Vehicle ID ${id} has the same VRM and FleetId as the updated record (Vehicle ID ${record.vehicleId})`,
    timed(`Updated Vehicle Details = ${JSON.stringify(record)}`),
  )
  const latest = await GetKorvelVehicleDetailsById(id)
  if (isKnown(latest)) {
    await transaction(tx => UpdateVehicleById(latest, tx))
    log(
      check,
      `${check.end}Vehicle ID ${id} has been updated to have the latest Korvel data.`,
      timed(`New vehicle data = ${JSON.stringify(latest)}`),
    )
    return true
  }
  const what = (await deleteUnlessNeeded(id))
    ? `Deleting vehicle record ${id} from tablet...`
    : 'A job that is still to be sent keeps it.'
  log(check, 'Failed to find duplicate ID in Korvel', timed(`Vehicle ID ${id} could not be found on Korvel. ${what}`))
  return false
}

interface Held {
  vehicle: TabletVehicleRecord | null
  /** What the log is told where the server has it otherwise. */
  difference: string
  /** What goes over to the server's vehicle with it. */
  follow?: (record: KorvelVehicleRecord) => Promise<void>
}

export interface Outcome {
  differed: boolean
  /** The last entry is written. */
  isTold: boolean
}

/**
 * Has the device hold what the server says of a vehicle. `read` gives the device's, in the transaction that corrects it. Null where
 * one of them has none.
 */
export async function reconcile(
  check: Check,
  lookup: Promise<Answer>,
  read: (tx: Queries) => Promise<Held | null>,
): Promise<Outcome | null> {
  const record = await lookup
  if (!isKnown(record)) return null
  const differed = await transaction(async tx => {
    const held = await read(tx)
    if (!held?.vehicle) return null
    const { vehicle, difference, follow } = held
    if (!CompareDbVehicleToKorvelVehicle(vehicle, record)) return false
    const text = JSON.stringify(record)
    log(
      check,
      difference,
      timed(
        'Vehicle mismatch detected between tablet and Korvel. ' +
          `Korvel Vehicle Details = ${text}| Tablet Vehicle Details = ${JSON.stringify(vehicle)}`,
      ),
    )
    const { locationid, lastinspected } = vehicle
    await UpdateVehicleById(record, tx, { locationid, lastinspected })
    await follow?.(record)
    whenCommitted(() =>
      log(
        check,
        `Updated vehicle ID ${record.vehicleId}`,
        timed(`Vehicle ID ${vehicle.id} has been replaced with ${text}`),
      ),
    )
    return true
  })
  if (differed === null) return null
  const duplicate = differed ? await CheckForDupeVehicle(record) : null
  return { differed, isTold: duplicate !== null && (await settleDuplicate(check, duplicate, record)) }
}
