import { device } from '@/device/stores'
import { orNone } from '@/database/text'
import { matcherForScan, TranslateCasingBarcode } from '@/stock/barcodes'
import { GetFreeCasings, PopulateCasingsToDisplay, type ShownCasing } from '@/stock/casings'
import { casingGoods, stockGoods, type CasingCode, type Goods, type ItemCode, type StockCode } from '@/stock/transfers'
import { GetUnassignedVehicleStock, type VanStockItem } from '@/stock/vanStockReads'
import type { Column } from './list'

/** Finds the meant item among those that are free. */
export type ItemFinder<Item> = (free: readonly Item[]) => Item | undefined

/**
 * How casings or stock are chosen, shown and named when a fitter hands them to another van. The texts are English in
 * every language.
 */
export interface Transfer<Item, Code extends ItemCode> {
  what: 'Casing' | 'Stock'
  goods: Goods<Code>
  readFree: () => Promise<Item[]>
  codeOf: (item: Item) => Code
  /** Items of one kind share a line, and the fitter says how many of them go. */
  kindOf: (code: Code) => string
  columns: readonly (Column<Code> & { text: (code: Code) => string })[]
  /** A kind can have several items, so that their number shows and can be changed. */
  counts?: true
  /** Takes the text of a scanned label. */
  findScanned: (text: string) => Promise<ItemFinder<Item>>
  unknown: (text: string) => string
  /**
   * The fields for an item that is typed in, the stock code first. An `exact` text stays as typed, and all others
   * become capitals.
   */
  fields: readonly { name: string; label: string; placeholder: string; exact?: true }[]
  incomplete: string
  findTyped: (...texts: string[]) => ItemFinder<Item>
  /** The messages where the recipient, or an item, is of another depot than this van. */
  otherDepot: string
  itemOfOtherDepot: string
}

const ownDepot = () => device.get('depotId')
const stockCodeField = { name: 'transfer_input_stockcode', label: 'Stock Code:', placeholder: 'Stockcode' }
export const unknownStockCode = (what: string, code: string) =>
  `Unable to find ${what.toLowerCase()} matching stock code ${code}`

export const casingTransfer: Transfer<ShownCasing, CasingCode> = {
  what: 'Casing',
  goods: casingGoods,
  readFree: async () => PopulateCasingsToDisplay(await GetFreeCasings()),
  codeOf: casing => ({
    cId: Number(casing.itemId),
    sId: Number(casing.casingStockId),
    sC: casing.casingStockCode,
    sD: casing.casingDescription,
    bC: casing.casingBarcode,
    bCId: String(casing.casingBarcodeId),
    sN: casing.casingSerialNumber,
    dId: ownDepot(),
    f: casing.fleetId as number | null,
    lF: casing.ledgerFleetId as number | null,
    tL: casing.otcRef,
  }),
  kindOf: ({ cId }) => String(cId),
  columns: [
    { name: 'itemid', heading: 'Item ID', text: ({ cId }) => String(cId) },
    { name: 'stockcode', heading: 'Stock Code', look: 'title', text: ({ sC }) => orNone(sC) },
    { name: 'description', heading: 'Description', look: 'lines', text: ({ sD }) => orNone(sD) },
    { name: 'serialnumber', heading: 'Serial Number', text: ({ sN }) => orNone(sN) },
  ],
  async findScanned(text) {
    const number = TranslateCasingBarcode(text)
    return free =>
      free.find(casing => Number(casing.casingBarcode) === number) ??
      free.find(casing => Number(casing.casingBarcodeId) === number)
  },
  unknown: () => 'Casing Not Found',
  fields: [
    stockCodeField,
    { name: 'transfer_input_serialnum', label: 'Serial Number:', placeholder: 'Serial Number', exact: true },
    { name: 'transfer_input_fleet', label: 'Fleet Name:', placeholder: 'Fleet Name' },
  ],
  incomplete: 'A Stock Code, Serial Number, and Fleet Name must be provided.',
  findTyped: (code, serial, fleet) => free =>
    free.find(
      casing =>
        casing.casingStockCode === code &&
        casing.casingSerialNumber === serial &&
        casing.fleetName.toUpperCase().includes(fleet),
    ),
  otherDepot: 'DEPOT DIFFERENT',
  itemOfOtherDepot: 'DEPOT DIFFERENT',
}

export const stockTransfer: Transfer<VanStockItem, StockCode> = {
  what: 'Stock',
  goods: stockGoods,
  readFree: () => GetUnassignedVehicleStock(),
  codeOf: item => ({
    iId: Number(item.itemId),
    sId: Number(item.stockId),
    uId: Number(item.uniqueId),
    sT: item.stockType,
    sC: item.stockCode,
    sD: item.stockLongDescription,
    bC: item.barcode,
    dId: ownDepot(),
  }),
  kindOf: ({ sC }) => String(sC),
  columns: [
    { name: 'stockcode', heading: 'Stock Code', look: 'title', text: ({ sC }) => orNone(sC) },
    { name: 'description', heading: 'Stock Description', look: 'lines', text: ({ sD }) => orNone(sD) },
    { name: 'barcode', heading: 'Barcode', text: ({ bC }) => orNone(bC) },
  ],
  counts: true,
  async findScanned(text) {
    const isMeant = await matcherForScan(text)
    return free => free.find(isMeant)
  },
  unknown: text => unknownStockCode('Stock', text),
  fields: [stockCodeField],
  incomplete: 'No Stock Code Provided.',
  findTyped: code => free => free.find(({ stockCode }) => stockCode === code),
  otherDepot: 'Unable to continue due to a Depot Mismatch',
  itemOfOtherDepot: "Item depot does not match User's depot.",
}
