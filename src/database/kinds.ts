// Ids of the server's lists whose meaning the code relies on.

export const JobStatus = {
  ToDo: 1,
  Accepted: 4,
  Rejected: 6,
  Started: 8,
  Paused: 9,
  Resumed: 10,
  /** Completed on the device. Once the server has it, the job is `Sent`; the server itself calls it `Closed`. */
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
  /** It has a `FleetInspection` for each vehicle of the fleet. */
  FleetAudit: 4,
  FleetInspection: 5,
  VehicleOffRoad: 6,
} as const

/** How the server sorts the types of work items. */
export const WorkClass = { Work: 1, Goods: 2, Services: 3 } as const

export const WorkItemType = {
  TyreFit: 1,
  TyreRemoval: 2,
  FullInspection: 3,
  /** It fits a tyre of the warehouse, or a casing. */
  WarehouseFit: 4,
  Regroove: 5,
  Retorque: 12,
  Extension: 16,
  Flap: 19,
  Tube: 20,
  Wheel: 23,
  SuppliedTyre: 24,
  Swap: 25,
  Repair: 26,
  QuickInspection: 27,
} as const

/** The types of the services that are repairs. */
export const repairServices: readonly number[] = [6, 7, 8]

/** Why a tyre comes off. "Other" also stands for several reasons. */
export const RemovalReason = { Other: 14 } as const
