/** Ids whose meaning the server gives, where the app goes by them. */

export const JobStatus = {
  ToDo: 1,
  Accepted: 4,
  Rejected: 6,
  Started: 8,
  Paused: 9,
  Resumed: 10,
  /** Completed on the device, and then on the server too, which calls it closed. */
  Completed: 11,
  Sent: 12,
  Closed: 13,
  Cancelled: 15,
  EtaToSite: 23,
  ArrivedOnSite: 24,
  EstimatedCompletion: 25,
} as const

export const JobType = {
  Breakdown: 1,
  ScheduledWork: 2,
  SupplyOnly: 3,
  /** The audit of a fleet, with an inspection for each of its vehicles. */
  FleetAudit: 4,
  FleetInspection: 5,
  VehicleOffRoad: 6,
} as const

/** Of the types of work items. */
export const WorkClass = { Work: 1, Goods: 2, Services: 3 } as const

export const WorkItemType = {
  TyreFit: 1,
  TyreRemoval: 2,
  FullInspection: 3,
  /** A fit that may be of a casing. */
  WarehouseFit: 4,
  /** Services. */
  Regroove: 5,
  Retorque: 12,
  SuppliedTyre: 24,
  Repair: 26,
  QuickInspection: 27,
} as const
