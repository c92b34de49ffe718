import { device } from '@/device/stores'
import { database, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { timedFailure } from '@/database/log'
import { one } from '@/database/query'
import { GetJobTypeByJobId } from '@/jobs/lookups'
import { CheckJobAllocation } from '@/server/jobs'
import { PushStatusUpdate } from '@/server/statusUpdates'
import { GetAllItemsByContainer, type WarehouseItem } from '@/server/stock'
import * as warehouse from '@/server/stockWrites'
import { UpdateCreatedAncillaryItem } from '@/stock/addOnItems'
import type { StockTransactionType } from '@/stock/movementFacts'
import { DeleteQueuedCasingById, SetQueuedCasingSent } from '@/stock/queuedCasings'
import { markSold } from '@/stock/sold'
import { hasChangedVans, UpdateAncillaryItemTransactionItemId, type StockTransaction } from '@/stock/transactions'
import { DeleteVehicleStockById, InsertCasing_FromOstiv } from '@/stock/vanStock'
import { ProcessItemCreateCasing } from './casingCreation'
import { NothingToSend } from './unsent'

/** The warehouse has a movement, perhaps from an earlier attempt: then there is no answer. */
export interface Heard {
  answer?: unknown
}

interface MovementType {
  /** Tells the warehouse. */
  send: (movement: StockTransaction) => Promise<unknown>
  /** What else changes on the device with its end. */
  follows?: (movement: StockTransaction, tx: Queries, heard: Heard | null) => Promise<unknown>
  /** The warehouse has to have the job's acceptance first. */
  needsAcceptance?: true
  /** The same only after a failed read of the count. From then on the log knows it by this name. */
  afterFailedCount?: string
  /** Where the log finds what became of it, if not at its type; and a failure that is no matter of the count. */
  location?: string
  errorLocation?: string
  /** The log takes every failure for a matter of the count. */
  blamesCount?: true
  /** The item is to go: one that is gone already is no refusal. */
  wantsGone?: true
  /** Whether a refusal says that the job is the fitter's no more. */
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
 * Two vans tell of an item that one has handed to the other, in any order. What a van did with it before moves it only while
 * the warehouse has it there still: on the other van it can be on a job.
 */
export const isOutdated = async (movement: StockTransaction) =>
  (await hasChangedVans(movement)) && !(await isOnVan(movement))

async function leaveVan(movement: StockTransaction) {
  if (await isOnVan(movement)) await toContainer(movement)
}

async function reachVan(movement: StockTransaction) {
  if (!(await isIn(movement.destination, movement))) await toContainer(movement)
}

async function createAddOnItem({ vehicleStockId, jobId, wheelPosition, quantity }: StockTransaction) {
  const item = await one(
    database.selectFrom('cache_vehiclestock').select('stockId').where('id', '=', vehicleStockId),
    timedFailure('GetVehicleStockIdById', `Failed to get stock id of vehicle stock ${vehicleStockId}`),
  )
  if (!item) throw new NothingToSend(`No vehicle stock ${vehicleStockId}`)
  return warehouse.MoveAncillaryItem({
    StockId: item.stockId,
    VantroID: jobId,
    WheelPosition: wheelPosition,
    Quantity: quantity,
    ...fitter(),
  })
}

async function removeAddOnItem({ itemId, vehicleStockId }: StockTransaction) {
  if (!Number(itemId)) throw new NothingToSend(`The warehouse has not made vehicle stock ${vehicleStockId}`)
  return warehouse.DeleteAncillaryItem({ itemId, ...van() })
}

/** Each movement as the warehouse hears of it. Whoever recorded a return has freed the stock already. */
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
    send: ({ itemId, jobId, wheelPosition }) =>
      warehouse.UpdateLiveStockWheelPosition({
        ItemId: itemId,
        VantroID: jobId,
        WheelPosition: wheelPosition,
        ...van(),
      }),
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
      // One that is here already, as after a refresh of the van's stock, stays as it is.
      if (heard.answer) await InsertCasing_FromOstiv(heard.answer as WarehouseItem, tx).catch(() => {})
      await SetQueuedCasingSent(Number(queuedCasingId), tx)
    },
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
