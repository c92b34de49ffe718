import { device } from '@/device/stores'
import { database } from '@/database/connection'
import { timedFailure } from '@/database/log'
import { one } from '@/database/query'
import { CreateCasing } from '@/server/stockWrites'
import { ensureAcceptance } from './acceptance'
import { findMadeItem } from './madeEarlier'
import { NothingToSend } from './unsent'

/** Has the warehouse make a casing of a removed tyre. Null where it makes none. */
export async function ProcessItemCreateCasing(queuedCasingId: number) {
  const location = 'ProcessItemCreateCasing'
  const casing = await one(
    database.selectFrom('queue_casings').selectAll().where('id', '=', queuedCasingId),
    timedFailure(location, 'Failed to get queued casing'),
  )
  // The office and the fitter can both have completed the job, and each completion tells of its casings.
  if (!casing || casing.sent === 'true') throw new NothingToSend(`No queued casing ${queuedCasingId}`)
  await ensureAcceptance(casing.jobId!, 'datacommon', location)
  const fields = {
    VantroID: casing.jobId,
    ItemId: casing.itemId,
    CasingStockId: casing.casingStockId,
    BrandId: casing.brandid,
    PatternId: casing.patternid,
    Serial: casing.casingSerialNumber,
    StringBarcodeId: casing.casingBarcode,
    VehicleId: device.get('currentWmsVehicleId'),
    WheelPosition: casing.wheelPosition,
    CasingDestinationId: casing.casingDestinationId,
    RemovalReasonId: casing.removalReasonId,
    OtcReference: casing.otcRef,
    TreadDepthInner: casing.treadDepthInner,
    TreadDepthMiddle: casing.treadDepthMiddle,
    TreadDepthOuter: casing.treadDepthOuter,
  }
  // A job that the server gives back is completed anew, so the movement does not tell whether there was an earlier call.
  return CreateCasing(fields, () =>
    findMadeItem(({ IsCasing, Barcode }) => IsCasing === true && Barcode === casing.casingBarcode),
  )
}
