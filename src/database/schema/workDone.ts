import { any, flag, number, or, text } from './columns'

/** What a work item says of the work. Its copies for the upload repeat it, in the same order. */
export const workDone = {
  wheelposition: text, swapfromposition: text,
  tyreremovalreason: number, additionaltyreremovalreasons: text, othertyreremovalreason: text,
  /** The server's text for a reason that the device does not know. It counts while no other is chosen. */
  unknownremovalreason: text,
  tyrebrandid: number, tyresizeid: number, tyrepatternid: number,
  treaddepthouter: number, treaddepthmiddle: number, treaddepthinner: number, pressure: number,
  barcode: text, casingbarcode: text, casingdestinationid: number,
  isnew: flag, isremould: flag, hasbeenregrooved: flag, hasrfid: flag, quantity: any,
  torque: number, torquetag: text, torquewrenchnumber: text, wheelremoved: any, wheelremovedreason: any,
  comments: text, cost: any, serialnumber: text, tabletinitiated: flag, completeddate: any,
  notyreremoved: flag, followupworkrequired: flag, TreadDepth_RegroovedTo: number,
  ReTorqueTime_Original: text, ReTorqueTime: text, InitialTorqueTime_Original: text, InitialTorqueTime: text,
  plyrating: number, stockcode: text, strecord: any, otc_ref: any, CreateFollowupWork: or(any, 'false'),
  LoadSpeedIndex: text, SpeedRating: text, isObsolete: any, ExtensionTypeId: number, WmsFitCop: flag, dotCode: text,
  DamageSize: number, DamageReason: number, TyreCondition: number, TyreServiceable: flag,
  OriginalWheelPosition: text, PressureAfter: number, workPriority: number, RepairTypeId: number,
  followUpWorkOption: number, ThirdPartyCasingBarcode: text,
}
