import { device } from '@/device/stores'
import { database, transaction, type Queries } from '@/database/connection'
import { timedFailure } from '@/database/log'
import { one } from '@/database/query'
import { ChunkArray } from './barcodes'
import { DeleteCasingByItemId, GetCasingByItemId, InsertCasing } from './casings'
import { InsertLiveStockTransaction, type StockMovement } from './transactions'
import { DeleteVehicleStockById, InsertVehicleStock } from './vanStock'

// Two vans hand stock over without a signal: what one device shows as a code, the other reads.

type Text = string | null

/** An item in a code. Short names let three of them fit. */
export interface ItemCode {
  sId: number
  sC: Text
  sD: Text
  bC: Text
  /** The depot of the van that sends. */
  dId: Text
}

export interface CasingCode extends ItemCode {
  cId: number
  bCId: Text
  sN: Text
  f: number | null
  lF: number | null
  tL: string | number | null
}

export interface StockCode extends ItemCode {
  iId: number
  uId: number
  sT: Text
}

interface Item extends Pick<StockMovement, 'itemId' | 'uniqueId'> {
  itemId: number
}

/** What is handed over. */
export interface Goods<Code> {
  /** In their order. */
  keys: readonly (keyof Code & string)[]
  /** Whole numbers: without them a code is of something else. */
  ids: readonly (keyof Code & string)[]
  item: (code: Code) => Item
  isOnVan: (code: Code, on?: Queries) => Promise<boolean>
  /** Each gives the row's id, where the van's stock has them. */
  leave: (code: Code, tx: Queries) => Promise<number | null>
  arrive: (code: Code, tx: Queries) => Promise<number | null>
}

export const casingGoods: Goods<CasingCode> = {
  keys: ['cId', 'sId', 'sC', 'sD', 'bC', 'bCId', 'sN', 'dId', 'f', 'lF', 'tL'],
  ids: ['cId', 'sId'],
  item: ({ cId }) => ({ itemId: cId, uniqueId: 0 }),
  isOnVan: async ({ cId }, on) => (await GetCasingByItemId(cId, on)) !== null,
  async leave({ cId }, tx) {
    await DeleteCasingByItemId(cId, tx)
    return null
  },
  async arrive({ cId, sId, sC, sD, bC, bCId, sN, f, lF, tL }, tx) {
    await InsertCasing(
      {
        itemId: cId,
        casingStockId: sId,
        casingStockCode: sC,
        casingDescription: sD,
        casingBarcode: bC,
        casingBarcodeId: bCId,
        casingSerialNumber: sN,
        fleetId: f,
        ledgerFleetId: lF,
        otcRef: tL,
      },
      tx,
    )
    return null
  },
}

const stockRow = ({ iId, uId }: StockCode, on: Queries = database) =>
  one(
    on.selectFrom('cache_vehiclestock').select('id').where('itemId', '=', iId).where('uniqueId', '=', uId),
    timedFailure('GetStockToTransfer', 'Failed to get stock to transfer'),
  )

export const stockGoods: Goods<StockCode> = {
  keys: ['iId', 'sId', 'uId', 'sT', 'sC', 'sD', 'bC', 'dId'],
  ids: ['iId', 'sId', 'uId'],
  item: ({ iId, uId }) => ({ itemId: iId, uniqueId: uId }),
  isOnVan: async (code, on) => (await stockRow(code, on)) !== null,
  async leave(code, tx) {
    const row = await stockRow(code, tx)
    if (row) await DeleteVehicleStockById(row.id, tx)
    return row && row.id
  },
  arrive: ({ iId, sId, uId, sT, sC, sD, bC }, tx) =>
    InsertVehicleStock(
      {
        ItemId: iId,
        StockId: sId,
        UniqueId: uId,
        StockType: sT,
        StockCode: sC,
        StockLongDescription: sD,
        Barcode: bC,
        OtcReference: null,
      },
      tx,
    ),
}

/** The van that receives. */
export interface Recipient {
  depotId: string
  destination: string
}

export const GenerateRecipientCode = () =>
  JSON.stringify({ depotId: device.get('depotId'), destination: device.get('currentVehicleContainer') })

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null

/** Null for any other code. */
export function readRecipient(text: string): Recipient | null {
  const read = parsed(text)
  if (!isRecord(read)) return null
  const { depotId, destination } = read
  return typeof depotId === 'string' && typeof destination === 'string' && depotId && destination
    ? { depotId, destination }
    : null
}

/** The texts of the codes that carry them, three to a code. */
export const codesOf = <Code>(items: readonly Code[]) =>
  ChunkArray(items, 3).map(some => ({ items: some, text: JSON.stringify(some) }))

/** The items that a code carries, none for any other code. Its numbers are ids: what can't be stored as it stands is none. */
export function readItems<Code>({ keys, ids, item }: Goods<Code>, text: string): Code[] {
  const read = parsed(text)
  if (!Array.isArray(read)) return []
  const isValue = (value: unknown) => typeof value === 'string' || Number.isSafeInteger(value)
  return read
    .filter(isRecord)
    .filter(record => ids.every(key => Number.isSafeInteger(record[key])))
    .map(record => Object.fromEntries(keys.map(key => [key, isValue(record[key]) ? record[key] : null])) as Code)
    .filter(code => item(code).itemId > 0)
}

export const isOfOwnDepot = (depotId: string | null) => String(depotId) === String(device.get('depotId'))

/** They have left the van for the other one, all or none. */
export const sendItems = <Code>(goods: Goods<Code>, items: readonly Code[], { destination }: Recipient) =>
  transaction(async tx => {
    for (const code of items) {
      const vehicleStockId = await goods.leave(code, tx)
      await InsertLiveStockTransaction(
        { type: 'MoveItem_UnloadVehicle', ...goods.item(code), destination, vehicleStockId },
        tx,
      )
    }
  })

/** They are on the van, up to the first of another depot. Gives whether there was none. */
export const receiveItems = <Code extends ItemCode>(goods: Goods<Code>, items: readonly Code[]) =>
  transaction(async tx => {
    for (const code of items) {
      if (!isOfOwnDepot(code.dId)) return false
      if (await goods.isOnVan(code, tx)) continue
      const vehicleStockId = await goods.arrive(code, tx)
      const destination = device.get('currentVehicleContainer')
      await InsertLiveStockTransaction(
        { type: 'MoveItem_LoadVehicle', ...goods.item(code), destination, vehicleStockId },
        tx,
      )
    }
    return true
  })
