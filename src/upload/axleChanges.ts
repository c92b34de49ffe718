/*
 * Keeps changes to a vehicle's axles in a queue on the device and sends them to the server. A
 * change is one row in `queue_axleconfigs`, its axles in `queue_axles`, and an item in
 * `uploadqueue` whose `itemid` points to the change. An upload reads the change back, sends the
 * axles, then their text, and clears the rows in the transaction of its outcome. A refusal first
 * holds everything queued for the vehicle, and a second one drops the change.
 */
import { localDateTimeText } from '@/device/clock'
import { session } from '@/device/stores'
import { database, transaction, type Queries } from '@/database/connection'
import { CreateLogEntry, failure, logInfo } from '@/database/log'
import { all, one, run } from '@/database/query'
import { isServerId } from '@/database/text'
import { nullIfFailed } from '@/server/failures'
import { UpdateListOfAxleDetails } from '@/server/vehicles'
import { RevertAxleConfigString, type VehicleAxle } from '@/vehicles/axleConfig'
import { UpdateVehicleOsvAxleConfig } from '@/vehicles/changes'
import { isVehicleAwaited } from './newVehicles'
import { hold, keep, remove, taken, type Outcome, type QueuedItem } from './outcome'
import { AddQueueItem } from './queue'

const file = 'backgroundupload'

/** Queues all axles of a vehicle for the server, from front to back. `modified` is the time of the change. */
export const AddAxleConfigChangeToUploadQueue = (
  vehicleId: string,
  modified: number,
  axles: readonly VehicleAxle[],
  on: Queries = database,
) =>
  transaction(async tx => {
    const failed = failure(
      'AddAxleConfigChangeToUploadQueue',
      'Failed to add new axle config to upload queue',
      201,
      file,
    )
    // Comes first because the axles and the queue item both need the new id.
    const change = await one(
      tx
        .insertInto('queue_axleconfigs')
        .values({ addedtoqueuedate: Date.now(), vehicleid: vehicleId, modifieddate: String(modified) })
        .returning('id'),
      failed,
    )
    await run(
      tx.insertInto('queue_axles').values(
        axles.map(({ axleOrder, axleType = '', numWheels }) => ({
          axleconfigqueueid: change!.id,
          axleorder: axleOrder,
          axletype: axleType,
          numwheels: numWheels,
        })),
      ),
      failed,
    )
    // Shares the transaction, so an item is not queued without its axles. The job is left empty
    // because the change belongs to a vehicle, and refusals find it by `vehicleId`.
    await AddQueueItem({ type: 'axleconfig', jobId: '', vehicleId, itemId: change!.id }, tx)
  }, on)

async function ReadAxleConfigFromUploadQueue(changeId: number) {
  const change = await one(
    database.selectFrom('queue_axleconfigs').select(['vehicleid', 'modifieddate']).where('id', '=', changeId),
    failure('ReadAxleConfigFromUploadQueue', 'Failed to read axle config details from upload queue', 203, file),
  )
  // A queue item can outlive its change. The caller removes it then.
  if (!change) return null
  const axles = await all(
    database
      .selectFrom('queue_axles')
      .select(['axleorder as order', 'axletype as type', 'numwheels as numWheels'])
      .where('axleconfigqueueid', '=', changeId)
      .orderBy('id'),
    failure('ReadAxlesFromUploadQueue', 'Failed to read axles from upload queue', 203, file),
  )
  // The axles come in order of id, which is the order they were queued in, front to back. The text
  // made from them depends on that.
  return {
    vehicleId: change.vehicleid!,
    modifiedDate: change.modifieddate,
    axles: axles as { order: number; type: string; numWheels: number }[],
  }
}

type AxleChange = NonNullable<Awaited<ReturnType<typeof ReadAxleConfigFromUploadQueue>>>

/** The server wants each axle as a JSON text. */
const makeParts = ({ vehicleId, modifiedDate, axles }: AxleChange) => {
  // Milliseconds in the wrapped form of JSON dates: 1790000000000 becomes /Date(1790000000000)/.
  const date = `/Date(${modifiedDate})/`
  return [
    ['vehicleId', vehicleId] as const,
    ...axles.map(
      ({ order, type, numWheels }) =>
        [
          'axleConfigList[]',
          JSON.stringify({
            axleConfigId: -1,
            axleType: type,
            axleOrder: order,
            numTires: numWheels,
            vehicleId,
            createdDate: date,
            modifiedDate: date,
            current: true,
            createdBy: -1,
            lastModifiedBy: -1,
          }),
        ] as const,
    ),
  ]
}

/**
 * Gives no result, so a call that fails has to show as an error. That error skips the second log
 * entry and the rest of the upload, and the change stays in its tables.
 */
async function PushAxleConfigUpdate(change: AxleChange) {
  const log = (description: string, details = '') =>
    void logInfo({
      file,
      location: 'PushAxleConfigUpdate',
      isApiCall: true,
      description: `${description} Current page: ${session.get('currentPage')}`,
      details: `Time Stamp = ${localDateTimeText()}${details}`,
    })
  const { axles, ...config } = change
  log(
    'PushAxleConfigUpdate Called.',
    `| configDetails : ${JSON.stringify(config)}| axles : ${JSON.stringify(axles)}| AWAITING CALLBACK`,
  )
  await UpdateListOfAxleDetails(makeParts(change))
  log('PushAxleConfigUpdate Succeeded push to korvel.')
}

/**
 * Deletes from both tables by the id of the change. The items in `uploadqueue` are left to the
 * callers.
 */
const deleteChanges = async (ids: readonly number[], tx: Queries) => {
  await run(
    tx.deleteFrom('queue_axleconfigs').where('id', 'in', ids),
    failure('DeleteAxleConfigFromUploadQueue', 'Failed to delete axle config from upload queue', 204, file),
  )
  await run(
    tx.deleteFrom('queue_axles').where('axleconfigqueueid', 'in', ids),
    failure('DeleteAxlesFromUploadQueue', 'Failed to delete axles from upload queue', 204, file),
  )
}

/**
 * After the first refusal everything in the queue that names the vehicle is held. After the second the change is
 * dropped: the jobs of the vehicle tell the server of its axles too.
 */
export async function refuseAxleConfig({ itemid, vehicleid, waited }: QueuedItem): Promise<Outcome> {
  // `waited` counts earlier refusals: at 0 the items are held, from 1 on the change goes.
  if (waited) return remove(tx => deleteChanges([itemid!], tx))
  return hold(async tx => {
    const entry = { file, location: 'PushAxleConfigUpdate/ErrorHandler', code: 0, details: () => '' }
    const subject = `upload queue for items with vehicle ID ${vehicleid}`
    // Goes by vehicle alone, so items of other types are held as well. The count also rises for
    // items that were not sent yet: a second axle change of this vehicle is then dropped at its
    // own first refusal.
    await run(
      tx
        .updateTable('uploadqueue')
        .set(item => ({ holdinqueue: 'true', waited: item('waited', '+', 1) }))
        .where('vehicleid', '=', vehicleid),
      { ...entry, description: `Failed to suspend ${subject}` },
    )
    // Written in the same transaction, so the entry stands only if the hold does.
    await CreateLogEntry({ ...entry, details: '', description: `Supsended ${subject}` }, tx)
  })
}

export async function UploadAxleConfigChanges({ itemid }: QueuedItem): Promise<Outcome> {
  const change = await ReadAxleConfigFromUploadQueue(itemid!)
  if (!change) {
    void logInfo({
      file,
      location: 'UploadAxleConfigChanges',
      description: 'No data in axle config queue, remove main queue item',
    })
    return remove()
  }
  const { vehicleId, axles } = change
  // Must come before the check of the id. A vehicle that is still to be made has no server id
  // either, and its change would be dropped instead of kept.
  if (await isVehicleAwaited(vehicleId)) return keep
  // Nobody will make this vehicle, and its jobs tell the server of the axles.
  if (!isServerId(vehicleId)) return remove(tx => deleteChanges([itemid!], tx))
  await PushAxleConfigUpdate(change)
  // The server has the axles by now, so a failure here must not count as a refusal. It gives null,
  // and the device's text stays as it is. On success this gives a function that stores the text
  // later.
  const storeText = await nullIfFailed(UpdateVehicleOsvAxleConfig(vehicleId, RevertAxleConfigString(axles), itemid!))
  return taken(async tx => {
    // Runs in the transaction that clears the queue, so the text is not stored without the change
    // being removed, nor the other way round.
    await storeText?.(tx)
    const failed = failure(
      'DeleteAxleConfigFromUploadQueue',
      'Failed to delete axle config from upload queue',
      204,
      file,
    )
    // Earlier changes that were held go too. Sent later, they would bring the old axles back.
    const changes = await all(
      tx.selectFrom('queue_axleconfigs').select('id').where('vehicleid', '=', vehicleId).where('id', '<=', itemid),
      failed,
    )
    // With change 1 held, 2 just sent and 3 queued since, this is 1 and 2. Change 3 is newer and
    // still has to be sent.
    const upToThis = changes.map(({ id }) => id)
    // The type matters because `itemid` is not unique across types: a `fitterStatus` item may
    // carry the same number.
    await run(tx.deleteFrom('uploadqueue').where('type', '=', 'axleconfig').where('itemid', 'in', upToThis), failed)
    await deleteChanges(upToThis, tx)
  })
}
