import { database, transaction, type Queries } from '@/database/connection'
import { failure } from '@/database/log'
import { one, run } from '@/database/query'
import type { VehicleAxle } from '@/vehicles/axleConfig'
import { AddQueueItem } from './queue'

/** The server is to hear of the vehicle's new axles, all of them, from the front. `modified` is when the fitter changed them. */
export const AddAxleConfigChangeToUploadQueue = (vehicleId: string, modified: number, axles: readonly VehicleAxle[], on: Queries = database) =>
  transaction(async tx => {
    const failed = failure('AddAxleConfigChangeToUploadQueue', 'Failed to add new axle config to upload queue', 201, 'backgroundupload')
    const change = await one(tx.insertInto('queue_axleconfigs')
      .values({ addedtoqueuedate: Date.now(), vehicleid: vehicleId, modifieddate: String(modified) }).returning('id'), failed)
    await run(tx.insertInto('queue_axles').values(axles.map(({ axleOrder, axleType = '', numWheels }) => ({
      axleconfigqueueid: change!.id, axleorder: axleOrder, axletype: axleType, numwheels: numWheels,
    }))), failed)
    await AddQueueItem({ type: 'axleconfig', jobId: '', vehicleId, itemId: change!.id }, tx)
  }, on)
