import { device } from '@/device/stores'
import { database, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { timedFailure } from '@/database/log'
import { one } from '@/database/query'
import { GetJobTypeByJobId } from '@/jobs/lookups'
import { nullIfFailed } from '@/server/failures'
import { CheckJobAllocation } from '@/server/jobs'
import { PushStatusUpdate } from '@/server/statusUpdates'
import { GetAllItemsByContainer, type WarehouseItem } from '@/server/stock'
import * as warehouse from '@/server/stockWrites'
import { UpdateCreatedAncillaryItem } from '@/stock/addOnItems'
import type { StockTransactionType } from '@/stock/movementFacts'
import { DeleteQueuedCasingById, SetQueuedCasingSent } from '@/stock/queuedCasings'
import { markSold } from '@/stock/sold'
import {
  hasChangedVans,
  hasLostItsJob,
  noteSending,
  UpdateAncillaryItemTransactionItemId,
  type StockTransaction,
} from '@/stock/transactions'
import { DeleteVehicleStockById, InsertCasing_FromOstiv } from '@/stock/vanStock'
import { ProcessItemCreateCasing } from './casingCreation'
import { findMadeItem } from './madeEarlier'
import { NothingToSend } from './unsent'

/** The warehouse knows of the movement. Without an answer it was an earlier attempt that has told it. */
export interface Heard {
  answer?: unknown
}

interface MovementType {
  /** Tells the warehouse of the movement. */
  send: (movement: StockTransaction) => Promise<unknown>
  /** Changes the device's rows when the movement leaves the queue. `heard` is null where the warehouse never got it. */
  follows?: (movement: StockTransaction, tx: Queries, heard: Heard | null) => Promise<unknown>
  /** The warehouse must know of the job's acceptance first. */
  needsAcceptance?: true
  /**
   * The acceptance is only needed after the count could not be read. From then on the log has the movement under this
   * name.
   */
  afterFailedCount?: string
  /**
   * Where the log files what becomes of it, and failures that have nothing to do with the count, if not under its type.
   */
  location?: string
  errorLocation?: string
  /** The log files all failures as if the count were wrong. */
  blamesCount?: true
  /** The movement removes an item, so it is no failure if the warehouse does not have the item any more. */
  wantsGone?: true
  /** The warehouse makes a new item each time that it hears of the movement. */
  makesItem?: true
  /** Tells whether a refusal means that the job is no longer the fitter's. */
  hasLostJob?: (jobId: string, status: number) => Promise<boolean>
}

const van = () => ({ VehicleId: device.get('currentWmsVehicleId') })
const fitter = () => ({ EmployeeCode: device.get('employeeRef'), ...van() })

const toJob = ({ itemId, uniqueId, jobId, wheelPosition }: StockTransaction) =>
  warehouse.MoveItem({
    ContainerName: null,
    ItemId: itemId,
    uniqueId,
    VantroID: jobId,
    WheelPosition: wheelPosition,
    ...fitter(),
  })

const toContainer = ({ itemId, uniqueId, destination }: StockTransaction) =>
  warehouse.MoveItem({
    ContainerName: destination,
    ItemId: itemId,
    uniqueId,
    VantroID: null,
    WheelPosition: null,
    ...fitter(),
  })

const isIn = async (container: string | null, { itemId }: StockTransaction) =>
  (await GetAllItemsByContainer(container!)).some(({ ItemId }) => ItemId === Number(itemId))
const isOnVan = (movement: StockTransaction) => isIn(device.get('currentVehicleContainer'), movement)

/**
 * Both vans tell the warehouse of an item that one has handed to the other, and either can be first. What a van did
 * with the item before counts only while the warehouse still has it on that van: by now it can be on a job of the other
 * one.
 */
export const isOutdated = async (movement: StockTransaction) =>
  (await hasChangedVans(movement)) && !(await isOnVan(movement))

async function leaveVan(movement: StockTransaction) {
  if (await isOnVan(movement)) await toContainer(movement)
}

async function reachVan(movement: StockTransaction) {
  if (!(await isIn(movement.destination, movement))) await toContainer(movement)
}

async function toWheel({ itemId, vehicleStockId, jobId, wheelPosition }: StockTransaction) {
  if (!Number(itemId)) throw new NothingToSend(`The warehouse has not made vehicle stock ${vehicleStockId}`)
  return warehouse.UpdateLiveStockWheelPosition({
    ItemId: itemId,
    VantroID: jobId,
    WheelPosition: wheelPosition,
    ...van(),
  })
}

async function createAddOnItem(movement: StockTransaction) {
  const { vehicleStockId, jobId, wheelPosition, quantity, sentDate } = movement
  const item = await one(
    database.selectFrom('cache_vehiclestock').select('stockId').where('id', '=', vehicleStockId),
    timedFailure('GetVehicleStockIdById', `Failed to get stock id of vehicle stock ${vehicleStockId}`),
  )
  if (!item) throw new NothingToSend(`No vehicle stock ${vehicleStockId}`)
  const fields = {
    StockId: item.stockId,
    VantroID: jobId,
    WheelPosition: wheelPosition,
    Quantity: quantity,
    ...fitter(),
  }
  const isSame = ({ StockId, VantroID }: WarehouseItem) =>
    StockId === Number(item.stockId) && VantroID === Number(jobId)
  const answered = await warehouse.MoveAncillaryItem(fields, async () => {
    // Without an earlier call the item is somebody else's: two of a kind on one job are two.
    const made = sentDate === null ? undefined : await findMadeItem(isSame)
    if (!made && (await hasLostItsJob(movement))) throw new NothingToSend(`The device no longer holds job ${jobId}`)
    await noteSending(movement)
    return made?.ItemId
  })
  // The answer can lack the number of the new item.
  return answered ?? (await nullIfFailed(findMadeItem(isSame)))?.ItemId
}

async function removeAddOnItem({ itemId, vehicleStockId }: StockTransaction) {
  if (!Number(itemId)) throw new NothingToSend(`The warehouse has not made vehicle stock ${vehicleStockId}`)
  return warehouse.DeleteAncillaryItem({ itemId, ...van() })
}

/**
 * How the warehouse is told of each type of movement. The device's own stock has changed already when the movement was
 * queued.
 */
export const movementTypes: Record<StockTransactionType, MovementType> = {
  MoveItem_Job: { send: toJob, afterFailedCount: 'ProcessJobItemMovement' },
  MoveItem_Job_Casing: { send: toJob, afterFailedCount: 'ProcessMoveCasingItem' },
  MoveItem_Job_Cancel: {
    send: toContainer,
    afterFailedCount: 'ProcessJobCancellationItemMovement',
    errorLocation: 'PushLiveStockTransaction - MoveItem_JobCancel',
  },
  MoveItem_UnloadVehicle: { send: leaveVan },
  MoveItem_LoadVehicle: { send: reachVan },
  MoveItem_WheelPosition: {
    send: toWheel,
    afterFailedCount: 'ProcessItemWheelPositionUpdate',
  },
  MoveItem_Job_NonStock: {
    send: createAddOnItem,
    async follows({ vehicleStockId }, tx, heard) {
      if (heard?.answer === undefined) return
      const itemId = heard.answer as number
      await UpdateCreatedAncillaryItem(vehicleStockId!, itemId, tx)
      await UpdateAncillaryItemTransactionItemId(itemId, vehicleStockId!, tx)
    },
    afterFailedCount: 'ProcessAncillaryItemCreation',
    makesItem: true,
  },
  MoveItem_Job_RemoveNonStock: {
    send: removeAddOnItem,
    follows: ({ vehicleStockId }, tx) => DeleteVehicleStockById(vehicleStockId!, tx),
    afterFailedCount: 'ProcessAncillaryItemRemoval',
    wantsGone: true,
  },
  CreateCasing: {
    send: ({ itemId: queuedCasingId }) => ProcessItemCreateCasing(Number(queuedCasingId)),
    async follows({ itemId: queuedCasingId }, tx, heard) {
      if (!heard) return DeleteQueuedCasingById(Number(queuedCasingId), tx)
      // This fails if a refresh of the van's stock has brought the casing already, or if the answer does not describe it.
      // Then the next refresh brings it.
      if (heard.answer) await InsertCasing_FromOstiv(heard.answer as WarehouseItem, tx).catch(() => {})
      await SetQueuedCasingSent(Number(queuedCasingId), tx)
    },
    makesItem: true,
  },
  AcceptJob: {
    send: ({ jobId, transactionCount }) =>
      warehouse.withTransactionCount(() =>
        PushStatusUpdate({
          jobId,
          statusId: JobStatus.Accepted,
          comments: '',
          depotId: 0,
          createdDate: new Date(),
          transactionCount: Number(transactionCount),
        }),
      ),
    blamesCount: true,
  },
  AcceptInvoice: {
    send: async ({ jobId }) => warehouse.AcceptInvoice(jobId!, await GetJobTypeByJobId(jobId!)),
    location: 'PushLiveStockTransaction - AcceptInvoice',
    hasLostJob: async (jobId, status) => status === 410 || (status === 409 && !(await CheckJobAllocation(jobId))),
  },
  CompleteInvoice: {
    send: async ({ jobId }) => warehouse.CompleteInvoice(jobId!, await GetJobTypeByJobId(jobId!)),
    follows: async ({ jobId }, tx, heard) => (heard ? markSold(jobId!, tx) : undefined),
    needsAcceptance: true,
    location: 'ProcessInvoiceCompletion',
    blamesCount: true,
  },
  RejectInvoice: {
    send: async ({ jobId }) => warehouse.RejectInvoice(jobId!, await GetJobTypeByJobId(jobId!)),
    location: 'ProcessInvoiceRejection',
    blamesCount: true,
  },
}
