/*
 * Declares four tables: tabletdetails and settings, looked up by a text id, and the wheel position
 * fields and the log, whose rows are numbered. When completeTable creates a table, the column
 * listed first gets the key, so id has to stay in front of the others.
 */
import { any, flag, keyed, number, numbered, text } from './columns'

export const settingTables = {
  tabletdetails: keyed({ id: text, value: any }),
  settings: keyed({ id: text, value: text }),
  config_wheelpositionfields: numbered({
    id: number, workitemtypeid: any, barcode: any, casingbarcode: any, casingdestination: any, comments: any, cost: any,
    eannumber: any, swapfromposition: any, hasbeenregrooved: any, hasrfid: any, hasnfc: any, neworremould: any, pressure: any,
    quantity: any, readrfid: any, readnfc: any, serialnumber: any, torquedto: any, torquetag: any, torquewrenchnumber: any,
    treaddepthinner: any, treaddepthmiddle: any, treaddepthouter: any, tyrebrand: any, tyrepattern: any, tyresize: any,
    tyrenotremoved: any, tyreremovalreason: any, wheelposition: any, wheelremoved: any, wheelremovedreason: any,
  }),
  log: numbered({
    id: number, datetime: number, file: text, location: text, iserror: flag, isapicall: flag, description: text,
    details: text, errorcode: number,
  }),
}
