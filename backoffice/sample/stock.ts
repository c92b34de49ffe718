import { brands, patterns, sizes } from './catalogue.ts'
import { times } from './chance.ts'
import { fleets } from './fleets.ts'
import { workItemTypes } from './lists.ts'
import { productFor } from './work.ts'

/** Each van has a container of its own, which holds its stock. */
export const vans = [
  { registration: 'VN12ABC', VehicleId: 301, VehicleContainer: 'VAN301', DepotId: 12, transactionCount: 41 },
  { registration: 'BR71KLE', VehicleId: 302, VehicleContainer: 'VAN302', DepotId: 12, transactionCount: 7 },
  { registration: 'TY69FIT', VehicleId: 303, VehicleContainer: 'VAN303', DepotId: 14, transactionCount: 1 },
  { registration: 'LK20RUN', VehicleId: 304, VehicleContainer: 'VAN304', DepotId: 12, transactionCount: 3 },
]

/** The id of an accepted job, whose tyre is on the van. */
const acceptedJob = 50_008
/** The id of a supply-only job. One of its tyres is on the van. */
const supplyOnlyJob = 50_009

/** Gives the tyre ordered for a job as an item of stock. */
function tyre(jobId: number) {
  const { Id, b, p, s, l, v, r, o } = productFor(jobId)
  const size = sizes.find(({ id }) => id === s)!
  const name = [brands.find(({ id }) => id === b)!.name, patterns.find(({ id }) => id === p)!.pattern, size.size].join(
    ' ',
  )
  return {
    StockId: Id,
    StockCode: `T${Id}`,
    StockLongDescription: name,
    StockType: 'T',
    OtcReference: Id,
    TyreLink: { b, p, s, l, v, r, o },
  }
}

/** The stock id of a casing is this number plus the id of its size. */
export const firstCasingSize = 30_000
export const casingSizes = sizes.map(({ id, size }) => ({
  StockId: firstCasingSize + id,
  Code: size,
  Description: `Casing ${size}`,
}))

/** Every fourth customer is billed through the ledger of the one before it. */
export const customers = fleets.map(({ FleetId, FleetCode }, place) => {
  const ledger = place % 4 === 3 ? fleets[place - 1] : undefined
  return {
    CustomerFleetId: FleetId,
    CustomerId: 3000 + place,
    CustomerCode: FleetCode ?? `C${place}`,
    LedgerFleetId: ledger?.FleetId ?? 0,
    LedgerCustomerId: ledger ? 2999 + place : 0,
    LedgerCustomerCode: ledger?.FleetCode ?? null,
  }
})

function casing(jobId: number, place: number) {
  const { TyreLink } = tyre(jobId)
  const { StockId, Code, Description } = casingSizes.find(({ StockId }) => StockId === firstCasingSize + TyreLink.s)!
  const { CustomerFleetId, LedgerFleetId } = customers[place]!
  return {
    StockId,
    StockCode: Code,
    StockLongDescription: Description,
    TyreLink,
    StockType: 'T',
    IsCasing: true,
    Barcode: String(880_001 + place),
    BarcodeId: 5001 + place,
    Serial: `CS ${place}41`,
    Customer: { CustomerFleetId, LedgerFleetId },
  }
}

const wheel = { StockId: 40_001, StockCode: 'WH2275', StockLongDescription: 'Steel wheel 22.5 x 7.50', StockType: 'W' }
const goods = [
  { StockId: 40_011, StockCode: 'FL20', StockLongDescription: 'Flap 20"', StockType: 'M' },
  { StockId: 40_012, StockCode: 'TU20', StockLongDescription: 'Tube 20", driver\'s side valve', StockType: 'M' },
  { StockId: 40_013, StockCode: 'NUT32', StockLongDescription: 'Wheel nuts 32 mm' },
]

const loads = [
  [
    { ...tyre(acceptedJob), VantroID: acceptedJob },
    ...[50_001, 50_001, 50_002, 50_007, 50_013].map(tyre),
    wheel,
    wheel,
    ...goods,
    ...goods,
    // One casing of the accepted job's own fleet, one of a fleet with its ledger elsewhere, and one of a third fleet.
    ...[8, 3, 17].map(place => casing(acceptedJob, place)),
    { ...tyre(supplyOnlyJob), VantroID: supplyOnlyJob },
  ],
  [...[50_001, 50_019].map(tyre), wheel, casing(50_001, 0)],
  [],
]

export interface StockItem {
  Container: string
  ItemId: number
  UniqueId: number
  StockId: number
  StockCode: string
  StockLongDescription: string
  StockType: string | null
  OtcReference: number
  Barcode: string | null
  BarcodeId: number | null
  Serial: string | null
  TyreLink: ReturnType<typeof tyre>['TyreLink'] | null
  VantroID: number
  WheelPosition: string | null
  Quantity: number
  IsCasing: boolean
  Customer: { CustomerFleetId: number; LedgerFleetId: number } | null
}

export const plainItem = {
  BarcodeId: null,
  Serial: null,
  StockType: null,
  OtcReference: 0,
  TyreLink: null,
  VantroID: 0,
  WheelPosition: null,
  Quantity: 1,
  IsCasing: false,
  Customer: null,
}

const stocked = (Container: string, ItemId: number, item: (typeof loads)[number][number]): StockItem => ({
  ...plainItem,
  Container,
  ItemId,
  UniqueId: 700_000 + ItemId,
  Barcode: `S${ItemId}`,
  ...item,
})

export const vanStock = loads.flatMap((load, van) =>
  load.map((item, place) => stocked(vans[van]!.VehicleContainer, (van + 1) * 10_000 + place + 1, item)),
)

/** Goods and services that can be used without being on the van. Each type has two. */
export const addOnItems = workItemTypes
  .filter(({ WorkTypeId, ClassificationId }) => ClassificationId > 1 && ![12, 23, 24].includes(WorkTypeId))
  .flatMap(({ WorkTypeId, Description }) =>
    times(2, again => ({
      StockId: 50_000 + WorkTypeId * 10 + again,
      StockCode: `AO${WorkTypeId}${'AB'[again]}`,
      StockDescription: `${Description}, ${again ? 'heavy' : 'standard'}`,
      WorkTypeId,
    })),
  )

/** Casings with these destinations go to the warehouse. */
export const casingDestinationIds = [2, 3]

export const depots = [
  { Id: 12, BranchName: 'Northgate' },
  { Id: 14, BranchName: 'Quay Street' },
]

/** Tyres that wait at a depot for jobs. The accepted job needs two of them. */
export const requests = [50_001, 50_007, acceptedJob, 50_019].map((VantroID, place) => {
  const { StockId, StockCode, StockLongDescription } = tyre(VantroID)
  return {
    RequestId: 9001 + place,
    VantroID,
    DepotId: depots[place % 2]!.Id,
    Origin: `R${place + 1}`,
    StockId,
    StockCode,
    StockLongDescription,
    Quantity: VantroID === acceptedJob ? 2 : 1,
  }
})

const shelves = [
  ...requests.map(({ Origin, DepotId, VantroID, Quantity }) => ({
    Container: Origin,
    DepotId,
    load: times(Quantity, () => tyre(VantroID)),
  })),
  {
    Container: 'BAY1',
    DepotId: 12,
    load: [...[50_001, 50_001, 50_001, 50_013].map(tyre), wheel, wheel, ...goods, ...goods],
  },
  { Container: 'RETURNS', DepotId: 12, load: [] },
  { Container: 'CASINGS', DepotId: 14, load: [] },
]

/** All places for stock, on vans and in depots. */
export const containers = [
  ...vans.map(({ VehicleContainer, DepotId }) => ({ Container: VehicleContainer, DepotId })),
  ...shelves,
]

/** Labels in a depot name the stock id and the item itself, since no device knows the items of a depot. */
const depotStock = shelves.flatMap(({ Container, load }, shelf) =>
  load.map((item, place) => {
    const stock = stocked(Container, 90_001 + shelf * 100 + place, item)
    return { ...stock, Barcode: `STK:${stock.StockId}:${stock.UniqueId}` }
  }),
)

export const stock = [...vanStock, ...depotStock]
