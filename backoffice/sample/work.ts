import { brands, patterns, products, sizes } from './catalogue.ts'
import { workItemTypes } from './lists.ts'
import { wheelsOf, type SampleVehicle } from './vehicles.ts'

/** Leaves out obsolete products, and those without a load index or speed rating. */
const orderableProducts = products.filter(({ l, v, o }) => l && v && !o)

export const productFor = (jobId: number) => orderableProducts[(jobId * 997) % orderableProducts.length]!

/** Gives the tyre ordered for a job in the fields of a work item. */
function tyre(jobId: number) {
  const { Id, b, p, s, l, v, r } = productFor(jobId)
  return {
    TyreBrandId: b,
    TyreBrand_Display: brands.find(({ id }) => id === b)!.name,
    TyrePatternId: p,
    TyrePattern_Display: patterns.find(({ id }) => id === p)!.pattern,
    TyreSizeId: s,
    TyreSize_Display: sizes.find(({ id }) => id === s)!.size,
    IsNew: !r,
    IsRemould: r,
    LoadSpeedIndex: l,
    SpeedRating: v,
    OtcReference: Id,
  }
}

export const workItem = (
  JobId: number,
  place: number,
  WorkItemTypeId: number,
  WheelPosition: string,
  over: object,
) => ({
  WorkItemId: JobId * 100 + place,
  ParentWorkItemId: 0,
  WorkItemTypeId,
  JobId,
  WheelPosition,
  IsParent: true,
  WorkItemType_Display: workItemTypes.find(({ WorkTypeId }) => WorkTypeId === WorkItemTypeId)!.Description,
  SwapFromPosition: null,
  TyreRemovalReason: null,
  AdditionalTyreRemovalReasons: null,
  OtherTyreRemovalReason: null,
  TyreBrandId: -1,
  TyreBrand_Display: null,
  TyrePatternId: -1,
  TyrePattern_Display: null,
  TyreSizeId: -1,
  TyreSize_Display: null,
  IsNew: false,
  IsRemould: false,
  Barcode: null,
  TreadDepth_Outer: null,
  TreadDepth_Middle: null,
  TreadDepth_Inner: null,
  TreadDepth_RegroovedTo: null,
  Pressure: 0,
  TorquedTo: 0,
  Quantity: 0,
  SerialNumber: null,
  CasingBarcode: null,
  CasingDestinationId: 0,
  Comments: null,
  WheelRemoved: false,
  NoTyreRemoved: false,
  CompletedDate: 0,
  TabletInitiated: false,
  DotCode: null,
  LoadSpeedIndex: null,
  SpeedRating: null,
  OtcReference: null,
  ...over,
})

export type WorkItem = ReturnType<typeof workItem>

const type = {
  fit: 1,
  removal: 2,
  fullInspection: 3,
  regroove: 5,
  majorRepair: 7,
  balance: 9,
  turnOnRim: 10,
  valve: 17,
  tube: 20,
  suppliedTyre: 24,
  repair: 26,
  quickInspection: 27,
}

/** The office has typed these reasons freely, in any language. */
const reasons = ['Worn', 'Puncture', 'Cut', 'Panne', 'Side wall damage']

interface Order {
  item: number
  wheel: string
  /** The types of the work items that belong to this one. */
  also?: number[]
  /** The server lists the items that belong to this one before it, and not after it. */
  alsoFirst?: boolean
  [field: string]: unknown
}

/** The work ordered for each type of job. */
const orders: Record<number, Order[]> = {
  1: [{ item: type.fit, wheel: 'A1', also: [type.removal, type.balance, type.valve], Comments: "Driver's side front" }],
  2: [
    { item: type.fit, wheel: 'B1', also: [type.removal, type.balance, type.turnOnRim, type.valve] },
    { item: type.regroove, wheel: 'A2' },
    { item: type.fullInspection, wheel: 'A1' },
  ],
  3: [
    { item: type.suppliedTyre, wheel: '', Quantity: 2, SerialNumber: 'NV 4471 0926' },
    { item: type.suppliedTyre, wheel: '', Quantity: 1 },
  ],
  6: [
    { item: type.repair, wheel: 'B2', also: [type.majorRepair, type.tube], alsoFirst: true },
    { item: type.repair, wheel: 'DELETE' },
    { item: type.fullInspection, wheel: 'A1' },
    { item: type.quickInspection, wheel: 'A2' },
    { item: type.fit, wheel: 'C1', also: [type.removal] },
  ],
}

/** Gives the values that the fitter has entered at a finished wheel. */
const finishedFields = (place: number) => ({
  TreadDepth_Outer: 7 + (place % 3),
  TreadDepth_Middle: 8,
  TreadDepth_Inner: 6.5,
  Pressure: 110,
  CompletedDate: Date.UTC(2026, 11, 20, 9, place),
})

/** Makes the work items of a job. If the job is begun, every other order is finished. */
export const orderedWork = (jobId: number, jobTypeId: number, isBegun: boolean): WorkItem[] =>
  (orders[jobTypeId] ?? []).flatMap(({ item, wheel, also = [], alsoFirst, ...over }, row) => {
    const place = row * 10 + 1
    const ordered = { ...tyre(jobId + row), ...(isBegun && row % 2 === 0 && finishedFields(row)) }
    const items = [
      workItem(jobId, place, item, wheel, { ...ordered, ...over }),
      ...also.map((child, again) =>
        workItem(jobId, place + again + 1, child, wheel, {
          ParentWorkItemId: jobId * 100 + place,
          IsParent: false,
          ...(child === type.removal && {
            ...ordered,
            TyreRemovalReason: reasons[jobId % reasons.length],
            CasingDestinationId: 1,
          }),
        }),
      ),
    ]
    return alsoFirst ? items.reverse() : items
  })

/** Makes the work items of a finished inspection, one for each wheel. */
export const inspectedWheels = (jobId: number, { OsvAxleConfig }: SampleVehicle, isQuick: boolean): WorkItem[] =>
  wheelsOf(OsvAxleConfig ?? '').map((wheel, place) =>
    workItem(jobId, place + 1, isQuick ? type.quickInspection : type.fullInspection, wheel, finishedFields(place)),
  )
