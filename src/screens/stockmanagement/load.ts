import { device } from '@/device/stores'
import type { Choice } from '@/database/query'
import { isSet } from '@/database/text'
import { GetBrandByBrandId, GetPatternByPatternId } from '@/reference/catalogue'
import type { WarehouseItem } from '@/server/stock'
import { LoadItem, MoveItemByRequestIdDirect } from '@/server/stockWrites'
import { TranslateStockBarcode } from '@/stock/barcodes'
import { moverFields, sendEach, type DirectWrite } from '@/stock/directWrites'
import { UpdateTabletRequest_ItemPicked, type GetTabletRequestsByDepotId } from '@/stock/requests'
import { InsertVehicleStock } from '@/stock/vanStock'

export type RequestedStock = Awaited<ReturnType<typeof GetTabletRequestsByDepotId>>[number]

/** What is loaded onto the van: a free item, or the units that were collected for a request. */
export interface LoadEntry {
  item: WarehouseItem
  request?: RequestedStock
  collected: number
}

const mostChoices = 15

/** Finds stock codes by what is typed of the code or its description. They stay in the order of the container. */
export function findStockCodes(items: readonly WarehouseItem[], typed: string): Choice[] {
  const sought = typed.trim().toUpperCase()
  const found = new Map<string, Choice>()
  for (const { StockCode, StockLongDescription } of sought ? items : []) {
    const text = `${StockCode}(${isSet(StockLongDescription) ? StockLongDescription : 'N/A'})`.trim().toUpperCase()
    if (text.includes(sought)) found.set(`${StockCode} ${text}`, { value: StockCode!, text })
    if (found.size === mostChoices) break
  }
  return [...found.values()]
}

/** A stock label means its own item. Any other text can be a stock code, or a barcode or number on the item. */
export async function findScanned(items: readonly WarehouseItem[], code: string): Promise<WarehouseItem | undefined> {
  const hasBarcode = ({ Barcode }: WarehouseItem) => Barcode === code
  if (await TranslateStockBarcode(code)) return items.find(hasBarcode)
  return (
    items.find(({ StockCode }) => StockCode === code) ??
    items.find(hasBarcode) ??
    items.find(({ BarcodeId }) => String(BarcodeId) === code)
  )
}

/** Adds the names of brand and pattern that the fitter sees. */
export async function withProduct(item: WarehouseItem) {
  const { b, p } = item.TyreLink ?? {}
  const [brand, pattern] = [
    await GetBrandByBrandId(b).catch(() => null),
    await GetPatternByPatternId(p).catch(() => null),
  ]
  return { item, brand: brand?.name ?? 'N/A', pattern: pattern?.pattern_combined ?? 'N/A' }
}
export type FreeStock = Awaited<ReturnType<typeof withProduct>>

/** Gives the first open request for the scanned stock, or the message that there is none. */
export async function findRequest(open: readonly RequestedStock[], code: string): Promise<RequestedStock | string> {
  const label = await TranslateStockBarcode(code)
  const request = open.find(({ stockId, stockCode }) =>
    label ? Number(stockId) === Number(label.stockId) : stockCode === code,
  )
  return request ?? `Unable to Find Stock Matching ${label ? 'Barcode' : 'Stock Code'} ${code}`
}

/** For a request without a quantity any number may be collected. */
const hasQuantity = ({ request }: LoadEntry) => isSet(request?.quantity)

export const isFull = (entry: LoadEntry) => hasQuantity(entry) && entry.collected >= Number(entry.request!.quantity)

/** Finds the entries with more or fewer units than were requested. */
export const findMismatches = (entries: readonly LoadEntry[]) =>
  entries.filter(entry => hasQuantity(entry) && entry.collected !== Number(entry.request!.quantity))

function toDirectWrite({ item, request, collected }: LoadEntry, depotId: string): DirectWrite {
  const ContainerName = device.get('currentVehicleContainer')
  if (request) {
    return {
      location: 'MoveItemByRequest',
      send: MoveItemByRequestIdDirect,
      fields: {
        ContainerName,
        UniqueId: item.UniqueId,
        RequestId: request.requestId,
        ...moverFields(depotId),
        Quantity: collected,
      },
      follows: () => UpdateTabletRequest_ItemPicked(request.requestId!),
    }
  }
  return {
    location: 'LoadVehicle',
    send: LoadItem,
    fields: { ContainerName, ItemId: item.ItemId, uniqueId: item.UniqueId, VantroID: null, ...moverFields(depotId) },
    // The warehouse answers with the new number that the item has on the van. Without one the next reload brings it.
    follows: async (ItemId?: number) => ItemId && InsertVehicleStock({ ...item, ItemId }),
    logsAnswer: true,
  }
}

/**
 * Tells the warehouse of each entry, and gives those that it has accepted. Free items are stored on the device at once.
 * Requested ones come only with the next reload of the van's stock.
 */
export async function LoadVehicle(entries: readonly LoadEntry[], depotId: string): Promise<LoadEntry[]> {
  const writes = entries.map(entry => toDirectWrite(entry, depotId))
  const accepted = await sendEach('stockmanagement', writes)
  return entries.filter((_, place) => accepted.includes(writes[place]!))
}
