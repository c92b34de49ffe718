import { any, flag, number, or, text } from './columns'

/** What a work item says of the work. Its copies for the upload repeat it, in the same order. */
export const workDone = {
  wheelposition: text, swapfromposition: text,
  tyreremovalreason: number, additionaltyreremovalreasons: text, othertyreremovalreason: text,
  tyrebrandid: number, tyresizeid: number, tyrepatternid: number,
  treaddepthouter: number, treaddepthmiddle: number, treaddepthinner: number, pressure: number,
  barcode: text, casingbarcode: text, casingdestinationid: number,
  isnew: flag, isremould: flag, hasbeenregrooved: flag, hasrfid: flag, quantity: number,
  torque: number, torquetag: text, torquewrenchnumber: text, wheelremoved: flag, wheelremovedreason: any,
  comments: text, cost: any, serialnumber: text, tabletinitiated: flag, completeddate: number,
  notyreremoved: flag, followupworkrequired: flag, TreadDepth_RegroovedTo: number,
  ReTorqueTime_Original: text, ReTorqueTime: text, InitialTorqueTime_Original: text, InitialTorqueTime: text,
  plyrating: number, stockcode: text, strecord: any, otc_ref: any, CreateFollowupWork: or(flag, 'false'),
  LoadSpeedIndex: text, SpeedRating: text, isObsolete: flag, ExtensionTypeId: number, WmsFitCop: flag, dotCode: text,
  DamageSize: number, DamageReason: number, TyreCondition: number, TyreServiceable: flag,
  OriginalWheelPosition: text, PressureAfter: number, workPriority: number, RepairTypeId: number,
  followUpWorkOption: number, ThirdPartyCasingBarcode: text,
}
