import { device } from '@/device/stores'
import { database, transaction, type Queries } from '@/database/connection'
import { timedFailure } from '@/database/log'
import { one } from '@/database/query'
import { ChunkArray } from './barcodes'
import { DeleteCasingByItemId, GetCasingByItemId, InsertCasing } from './casings'
import { InsertLiveStockTransaction, type StockMovement } from './transactions'
import { DeleteVehicleStockById, InsertVehicleStock } from './vanStock'

// Two vans can hand stock over without a signal: one device shows the items as codes, and the other one scans them.

type Text = string | null

/** An item as it stands in a code. Its names are short so that three items fit in one code. */
export interface ItemCode {
  sId: number
  sC: Text
  sD: Text
  bC: Text
  /** The depot of the sending van. */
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

interface ItemIds extends Pick<StockMovement, 'itemId' | 'uniqueId'> {
  itemId: number
}

/** What stock and casings have in common when they are handed over. */
export interface Goods<Code> {
  /** The names in a code, in their order. */
  keys: readonly (keyof Code & string)[]
  /** Those that must hold whole numbers. A code without them is not of these goods. */
  numbers: readonly (keyof Code & string)[]
  idsOf: (code: Code) => ItemIds
  isOnVan: (code: Code, on?: Queries) => Promise<boolean>
  /**
   * Both write the change to the device. They give the id of the item's row in the van's stock; casings have none
   * there.
   */
  leave: (code: Code, tx: Queries) => Promise<number | null>
  arrive: (code: Code, tx: Queries) => Promise<number | null>
}

export const casingGoods: Goods<CasingCode> = {
  keys: ['cId', 'sId', 'sC', 'sD', 'bC', 'bCId', 'sN', 'dId', 'f', 'lF', 'tL'],
  numbers: ['cId', 'sId'],
  idsOf: ({ cId }) => ({ itemId: cId, uniqueId: 0 }),
  isOnVan: async ({ cId }, on) => {
    const casing = await GetCasingByItemId(cId, on)
    return casing !== null && casing.isSold !== 'true'
  },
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

const readStockRow = ({ iId, uId }: StockCode, on: Queries = database) =>
  one(
    on
      .selectFrom('cache_vehiclestock')
      .select('id')
      .where('itemId', '=', iId)
      .where('uniqueId', '=', uId)
      .where('isSold', 'is not', 'true'),
    timedFailure('GetStockToTransfer', 'Failed to get stock to transfer'),
  )

export const stockGoods: Goods<StockCode> = {
  keys: ['iId', 'sId', 'uId', 'sT', 'sC', 'sD', 'bC', 'dId'],
  numbers: ['iId', 'sId', 'uId'],
  idsOf: ({ iId, uId }) => ({ itemId: iId, uniqueId: uId }),
  isOnVan: async (code, on) => (await readStockRow(code, on)) !== null,
  async leave(code, tx) {
    const row = await readStockRow(code, tx)
    if (row) await DeleteVehicleStockById(row.id, tx)
    return row?.id ?? null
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

/** The receiving van. */
export interface Recipient {
  depotId: string
  destination: string
}

export const GenerateRecipientCode = () =>
  JSON.stringify({ depotId: device.get('depotId'), destination: device.get('currentVehicleContainer') })

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null

/** Reads the code of the receiving van. Gives null for any other code. */
export function readRecipient(text: string): Recipient | null {
  const code = parse(text)
  if (!isRecord(code)) return null
  const { depotId, destination } = code
  return typeof depotId === 'string' && typeof destination === 'string' && depotId && destination
    ? { depotId, destination }
    : null
}

/** Puts the items into codes, three in each. */
export const makeCodes = <Code>(items: readonly Code[]) =>
  ChunkArray(items, 3).map(group => ({ items: group, text: JSON.stringify(group) }))

/**
 * Reads the items in a code, or none from any other code. A number that is too large to be stored exactly is dropped:
 * it can't be an id.
 */
export function readItems<Code>({ keys, numbers, idsOf }: Goods<Code>, text: string): Code[] {
  const records = parse(text)
  if (!Array.isArray(records)) return []
  const isValue = (value: unknown) => typeof value === 'string' || Number.isSafeInteger(value)
  return records
    .filter(isRecord)
    .filter(record => numbers.every(key => Number.isSafeInteger(record[key])))
    .map(record => Object.fromEntries(keys.map(key => [key, isValue(record[key]) ? record[key] : null])) as Code)
    .filter(code => idsOf(code).itemId > 0)
}

export const isOfOwnDepot = (depotId: string | null) => String(depotId) === String(device.get('depotId'))

/** Takes the items off this van for the other one, all or none. */
export const sendItems = <Code>(goods: Goods<Code>, items: readonly Code[], { destination }: Recipient) =>
  transaction(async tx => {
    for (const code of items) {
      const vehicleStockId = await goods.leave(code, tx)
      await InsertLiveStockTransaction(
        { type: 'MoveItem_UnloadVehicle', ...goods.idsOf(code), destination, vehicleStockId },
        tx,
      )
    }
  })

/** Puts the items on this van, and stops at one of another depot. Gives whether all have come. */
export const receiveItems = <Code extends ItemCode>(goods: Goods<Code>, items: readonly Code[]) =>
  transaction(async tx => {
    for (const code of items) {
      if (!isOfOwnDepot(code.dId)) return false
      if (await goods.isOnVan(code, tx)) continue
      const vehicleStockId = await goods.arrive(code, tx)
      const destination = device.get('currentVehicleContainer')
      await InsertLiveStockTransaction(
        { type: 'MoveItem_LoadVehicle', ...goods.idsOf(code), destination, vehicleStockId },
        tx,
      )
    }
    return true
  })
