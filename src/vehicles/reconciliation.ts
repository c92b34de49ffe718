import { localDateTimeText } from '@/device/clock'
import { database, transaction, whenCommitted, type Queries } from '@/database/connection'
import { failure, logInfo } from '@/database/log'
import { all, run } from '@/database/query'
import { encodeText, isServerId, wholeNumber, type Id } from '@/database/text'
import { currentJob } from '@/jobs/currentJob'
import { GetKorvelVehicleDetailsById, type KorvelVehicleRecord } from '@/server/vehicles'
import { CheckJobsForVehicleId, GetVehicleDetailsById, type TabletVehicleRecord } from './cache'
import { currentVehicle, renameVehicle, setCurrentVehicle } from './current'
import { storeVehicle } from './download'
import { isSameVehicle } from './identity'
import { vehicleOf } from './record'

const registrationOf = ({ vrm, vehicleVRM }: KorvelVehicleRecord) => vrm ?? vehicleVRM ?? ''
const isSame = (stored: Id, sent: number | null) => sent !== null && wholeNumber(stored) === sent
const layoutOf = (text: string | null | undefined) => (text ?? '').toUpperCase()

/** Gives true where they differ. Each column has its own way to say "no value". */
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

/** The server can have the same vehicle under another id by now. */
const isAnotherVehicle = ({ id, vrm, fleetid, fleetnumber }: TabletVehicleRecord, record: KorvelVehicleRecord) =>
  !isSame(id, record.vehicleId) &&
  !(isSame(fleetid, record.fleetId) && isSameVehicle({ vrm, fleetNumber: fleetnumber }, record))

/** Updates the rows that exist and adds none, since a vehicle is drawn from its text and not from these rows. */
async function UpdateAxles(axles: KorvelVehicleRecord['axles'], id: string, tx: Queries) {
  for (const { vehicleId, axleOrder, axleType, numTyres } of axles) {
    const axle = { vehicleid: String(vehicleId), axleType: axleType?.AxleTypeName ?? '', numWheels: numTyres }
    await run(
      tx.updateTable('cache_vehicleaxledata').set(axle).where('vehicleid', '=', id).where('axleOrder', '=', axleOrder),
      failure('UpdateAxles', `Failed to update axles for vehicle id: ${vehicleId}`, 205),
    )
  }
}

/** Replaces the device's record by the server's, except for the values in `kept`. */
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

/** Finds another row for the same vehicle: one of the same registration and fleet that has a server's id too. */
async function CheckForDupeVehicle(record: KorvelVehicleRecord): Promise<string | null> {
  const vrm = encodeText(registrationOf(record))
  if (!vrm) return null
  const same = await all(
    database.selectFrom('cache_vehicledata').select('id').where('vrm', '=', vrm).where('fleetid', '=', record.fleetId),
    failure('CheckForDupeVehicle', 'Failed to find duplicate vehicle', 205),
  )
  return same.findLast(({ id }) => isServerId(id) && !isSame(id, record.vehicleId))?.id ?? null
}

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

/** Gives the job the server's vehicle. If the job is open on the screen, that follows. */
export async function UpdateJobVehicleIdAndVrm(
  job: { id: string | null; vehicleid: Id },
  record: KorvelVehicleRecord,
  isAnother: boolean,
  tx: Queries,
) {
  const vehicle = { vehicleid: record.vehicleId, vehiclevrm: encodeText(record.vehicleVRM ?? registrationOf(record)) }
  await run(
    tx.updateTable('jobs').set(vehicle).where('id', '=', job.id),
    failure('UpdateJobVehicleIdAndVrm', `Failed to update vehicle ID and VRM for job ${job.id}`, 205),
  )
  const row = isAnother ? await GetVehicleDetailsById(record.vehicleId, tx) : null
  const another = row && (await vehicleOf(row, tx))
  whenCommitted(() => {
    if (currentJob().id !== job.id) return
    if (another) setCurrentVehicle({ ...currentVehicle(), ...another })
    else renameVehicle(String(job.vehicleid), String(record.vehicleId))
  })
}

/** How the log entries of a check look. */
export interface Check {
  location: string
  /** The first words of the last entry, where that entry says more. */
  end: string
}

export const log = ({ location }: Check, description: string, details = '') =>
  void logInfo({ file: 'datacommon', location, description, details })

const timed = (details: string) => `Time Stamp: ${localDateTimeText()}| ${details}`

type Answer = KorvelVehicleRecord | null
const isKnown = (answer: Answer): answer is KorvelVehicleRecord => answer !== null && answer.vehicleId > 0

/** Keeps the vehicle where a job that is still to be sent has it: without it the job could not be opened again. */
const deleteUnlessNeeded = (vehicleId: string): Promise<boolean> =>
  transaction(async tx => {
    if ((await CheckJobsForVehicleId(tx)).some(job => String(job.vehicleId) === vehicleId)) return false
    await DeleteDuplicateVehicle(vehicleId, tx)
    return true
  })

/**
 * Updates a duplicate row by what the server has under its id, or deletes it where the server has nothing. Gives
 * whether the check's last entry is written.
 */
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
  const consequence = (await deleteUnlessNeeded(id))
    ? `Deleting vehicle record ${id} from tablet...`
    : 'A job that is still to be sent keeps it.'
  log(
    check,
    'Failed to find duplicate ID in Korvel',
    timed(`Vehicle ID ${id} could not be found on Korvel. ${consequence}`),
  )
  return false
}

interface Held {
  vehicle: TabletVehicleRecord | null
  /** The log entry for a difference. */
  difference: string
  /** Corrects whatever else names the vehicle, in the same transaction. */
  follow?: (record: KorvelVehicleRecord, isAnother: boolean) => Promise<void>
}

export interface Outcome {
  differed: boolean
  /** The check's last log entry is written already. */
  isLogged: boolean
}

/**
 * Compares a vehicle with the server's record and corrects the device's where they differ. `read` gets the device's
 * record in the transaction that corrects it. Gives null where the server or the device does not have the vehicle.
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
    const isAnother = isAnotherVehicle(vehicle, record)
    const { locationid, lastinspected } = vehicle
    await UpdateVehicleById(record, tx, isAnother ? {} : { locationid, lastinspected })
    await follow?.(record, isAnother)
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
  return { differed, isLogged: duplicate !== null && (await settleDuplicate(check, duplicate, record)) }
}
