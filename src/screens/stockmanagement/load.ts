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

/** What goes onto the van: an item that is free, or as many of a kind as were collected for a request. */
export interface LoadEntry {
  item: WarehouseItem
  request?: RequestedStock
  collected: number
}

const most = 15

/** Stock codes with their descriptions, in the order of the container. */
export function findStockCodes(items: readonly WarehouseItem[], typed: string): Choice[] {
  const sought = typed.trim().toUpperCase()
  const found = new Map<string, Choice>()
  for (const { StockCode, StockLongDescription } of sought ? items : []) {
    const text = `${StockCode}(${isSet(StockLongDescription) ? StockLongDescription : 'N/A'})`.trim().toUpperCase()
    if (text.includes(sought)) found.set(`${StockCode} ${text}`, { value: StockCode!, text })
    if (found.size === most) break
  }
  return [...found.values()]
}

/** The item of the label; another text may be a stock code, or a number on the item. */
export async function findScanned(items: readonly WarehouseItem[], code: string): Promise<WarehouseItem | undefined> {
  const hasBarcode = ({ Barcode }: WarehouseItem) => Barcode === code
  if (await TranslateStockBarcode(code)) return items.find(hasBarcode)
  return (
    items.find(({ StockCode }) => StockCode === code) ??
    items.find(hasBarcode) ??
    items.find(({ BarcodeId }) => String(BarcodeId) === code)
  )
}

/** As the fitter sees it. */
export async function withProduct(item: WarehouseItem) {
  const { b, p } = item.TyreLink ?? {}
  const [brand, pattern] = [
    await GetBrandByBrandId(b).catch(() => null),
    await GetPatternByPatternId(p).catch(() => null),
  ]
  return { item, brand: brand?.name ?? 'N/A', pattern: pattern?.pattern_combined ?? 'N/A' }
}
export type FreeStock = Awaited<ReturnType<typeof withProduct>>

/** The request that a scan collects for: the first that is still short of it. Else what the fitter is told. */
export async function findRequest(open: readonly RequestedStock[], code: string): Promise<RequestedStock | string> {
  const label = await TranslateStockBarcode(code)
  const request = open.find(({ stockId, stockCode }) =>
    label ? Number(stockId) === Number(label.stockId) : stockCode === code,
  )
  return request ?? `Unable to Find Stock Matching ${label ? 'Barcode' : 'Stock Code'} ${code}`
}

/** A request may name no quantity: then there is no limit, and none that could be missed. */
const isCounted = ({ request }: LoadEntry) => isSet(request?.quantity)

export const isFull = (entry: LoadEntry) => isCounted(entry) && entry.collected >= Number(entry.request!.quantity)

/** What was not collected as it was asked for. */
export const mismatches = (entries: readonly LoadEntry[]) =>
  entries.filter(entry => isCounted(entry) && entry.collected !== Number(entry.request!.quantity))

function writeOf({ item, request, collected }: LoadEntry, depotId: string): DirectWrite {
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
    // On the van it has a new number.
    follows: (ItemId: number) => InsertVehicleStock({ ...item, ItemId }),
    logsAnswer: true,
  }
}

/**
 * What was requested comes to the device with the next reload of the van's stock, all else at once. Gives what is on
 * the van now.
 */
export async function LoadVehicle(entries: readonly LoadEntry[], depotId: string): Promise<LoadEntry[]> {
  const writes = entries.map(entry => writeOf(entry, depotId))
  const taken = await sendEach('stockmanagement', writes)
  return entries.filter((_, place) => taken.includes(writes[place]!))
}
