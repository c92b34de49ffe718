import { device } from '@/device/stores'
import { logInfo } from '@/database/log'
import { wholeNumber } from '@/database/text'
import { longestWait } from './connection'
import { endpoint, listOf, numberOf, recordOf, wholeListOf, type Names } from './endpoint'
import type { CallFailed } from './failures'
import type { Call, Field } from './transport'

/** An item in a container of the warehouse. A van is a container too. */
export interface WarehouseItem {
  ItemId: number
  UniqueId: number
  StockId: number
  StockCode: string | null
  StockLongDescription: string | null
  Barcode: string | null
  /** Only casings have it. */
  BarcodeId?: string | number | null
  Serial?: string | null
  IsCasing?: boolean
  Customer?: { CustomerFleetId: number | null; LedgerFleetId: number | null } | null
  /** "T" for a tyre, "W" for a wheel. */
  StockType: string | null
  /** The id of the product in the catalogue, or 0. */
  OtcReference: number | null
  /** Brand, pattern and size ids, load index, speed rating, remould and obsolete. */
  TyreLink?: {
    b?: number | null
    p?: number | null
    s?: number | null
    l?: string | null
    v?: string | null
    r?: boolean | null
    o?: boolean | null
  } | null
  /** The job that the item is reserved for, or 0. */
  VantroID?: number | null
  WheelPosition?: string | null
}

export interface AddOnItem {
  StockId: number
  StockCode: string
  StockDescription: string
  WorkTypeId: number
}
export interface CasingSize {
  StockId: number
  Code: string
  Description: string
}

export interface WarehouseCustomer {
  CustomerFleetId: number
  CustomerId: number
  CustomerCode: string
  LedgerFleetId?: number | null
  LedgerCustomerId?: number | null
  LedgerCustomerCode?: string | null
}

interface VanLogin {
  Employee: string | null
  VehicleContainer: string | null
  DepotId: number | null
  VehicleId: number | null
}

const login = endpoint<VanLogin, [vanVrm: string]>('/LiveStockAPI/LiveStockLogin', null, {
  fields: vanVrm => ({ vanVrm }),
  take: recordOf<VanLogin>,
})

/**
 * Signs the van in to the warehouse and stores its ids there. Its registration is stored later, once the device has its
 * stock.
 */
export async function LiveStockLogin(registration: string) {
  const van = await login(registration)
  device.set('employeeRef', van.Employee ?? '')
  device.set('currentVehicleContainer', van.VehicleContainer ?? '')
  device.set('depotId', String(van.DepotId ?? ''))
  device.set('currentWmsVehicleId', String(van.VehicleId ?? ''))
}

const logout = endpoint<unknown, [vanVrm: string | null]>(
  '/LiveStockAPI/LiveStockLogout',
  ['home', 'LiveStockLogout'],
  {
    fields: vanVrm => ({ vanVrm }),
    timeout: longestWait,
  },
)

/** Signs the van out of the warehouse. The device keeps its ids, since movements can still wait for upload. */
export async function WmsLogout() {
  const registration = device.get('currentVehicleReg')
  await logout(registration)
  await logInfo({
    file: 'home',
    location: 'LiveStockLogout',
    description: 'WMS Logout',
    details: `Vehicle Reg: ${registration}`,
    isApiCall: true,
  })
}

const loggedAs = (location: string) => ['apicommon', location] as const
const marked = { answer: 'marked' } as const

const list = <Row>(path: string, location: string | null, options?: Pick<Call, 'answer'>) =>
  endpoint<Row[]>(`/LiveStockAPI/${path}`, location === null ? null : loggedAs(location), {
    ...options,
    take: wholeListOf<Row>,
  })

/** No content means an empty container. Null is a failure: an empty list would delete the van's stock on the device. */
const itemsOf = (items: WarehouseItem[] | null, hasNoContent: boolean) => (hasNoContent ? [] : listOf(recordOf(items)))

/** Gives what is in a container of the van's own depot. */
export const GetAllItemsByContainer = endpoint<WarehouseItem[], [containerName: string]>(
  '/LiveStockAPI/GetAllItemsByContainer',
  loggedAs('GetAllItemsByContainer'),
  {
    fields: containerName => ({ depotId: wholeNumber(device.get('depotId')), containerName }),
    take: itemsOf,
  },
)

/**
 * Gives how many movements of the van the warehouse has counted. No value is a failure, not 0: a movement sent with 0
 * would count as an old one.
 */
export const GetVehicleTransactionCount = endpoint<number>(
  '/LiveStockAPI/GetVehicleTransactionCount',
  loggedAs('GetVehicleTransactionCount'),
  {
    ...marked,
    fields: () => ({ vehicleId: device.get('currentWmsVehicleId') }),
    take: (count: number | string | null) => recordOf(numberOf(count)),
  },
)

const itemsEndpoint = (path: string) =>
  endpoint<WarehouseItem[], [containerName: string, depotId: Field]>(`/LiveStockAPI/${path}`, loggedAs(path), {
    fields: (containerName, depotId) => ({ depotId, containerName }),
    take: itemsOf,
  })

/** Gives what is free in a container of a depot. */
export const GetItemsByContainer = itemsEndpoint('GetItemsByContainer')
/** Also gives what is reserved for jobs. */
export const GetAllItemsByContainerAndDepot = itemsEndpoint('GetAllItemsByContainer')

/** The warehouse answers some questions in JSON and some as plain text. */
function yesOrNo(answer: boolean | string | null): boolean {
  const text = String(answer).toLowerCase()
  if (text !== 'true' && text !== 'false') throw new Error('Neither yes nor no')
  return text === 'true'
}

export const CheckContainerExists = endpoint<boolean, [containerName: string, depotId: Field]>(
  '/LiveStockAPI/ContainerExists',
  loggedAs('CheckContainerExists'),
  { fields: (containerName, depotId) => ({ depotId, containerName }), take: yesOrNo },
)

/** Tells whether the warehouse knows that the job was accepted. Only then does it accept stock for the job. */
export const IsWmsAcceptanceSet = endpoint<boolean, [jobId: string]>(
  '/LiveStockAPI/IsWmsAcceptanceSet',
  loggedAs('IsWmsAcceptanceSet'),
  { ...marked, fields: jobId => ({ jobId }), take: yesOrNo },
)

export const GetAncillaryStockItemsFromWms = list<AddOnItem>('GetAddOnItems', null)
export const GetWmsCasingStockIds = list<CasingSize>('GetCasingSizes', 'GetWmsCasingStockIds', marked)
export const GetOstivCustomerDetails = list<WarehouseCustomer>('GetAllCustomers', 'GetOstivCustomerDetails')

const casingDestinations = list<number>('GetCasingDestinationIds', 'GetWmsCasingDestinations', marked)

/** Gives the destinations for which the warehouse makes a casing of a removed tyre. */
export async function GetWmsCasingDestinations(): Promise<number[]> {
  await logInfo({
    file: 'apicommon',
    location: 'GetWmsCasingDestinations',
    description: 'Get Casing Destinations Valid for Casing Creation',
    details: 'N/A',
    isApiCall: true,
  })
  return casingDestinations()
}

export interface StockDepot {
  Id: number
  BranchName: string | null
}

/** Stock that waits at a depot for a job, to be loaded onto the van. */
export interface StockRequest {
  RequestId: number
  /** The job. */
  VantroID: number | null
  /** The container that holds it. Without one it can't be loaded. */
  Origin: string | null
  StockCode: string | null
  StockLongDescription: string | null
  StockId: number | null
  Quantity: number | null
}

/** Gives the depots where stock waits for a job. */
export const GetJobStockDepots = endpoint<StockDepot[], [jobId: string, names: Names]>(
  '/LiveStockAPI/GetInvoiceRequestDepots',
  (_, names) => names,
  { fields: jobId => ({ jobId }), take: listOf<StockDepot> },
)

/** Does the same for a job that is not accepted yet. */
export const GetInvoiceDepots = endpoint<StockDepot[], [jobId: string]>(
  '/LiveStockAPI/GetInvoiceDepots',
  loggedAs('GetInvoiceDepot'),
  { fields: jobId => ({ jobId }), take: listOf<StockDepot> },
)

/** Gives all that waits at a depot for the van, for whichever job. */
export const GetRequests = endpoint<StockRequest[], [wmsVehicleId: Field, depotId: Field, names: Names]>(
  '/LiveStockAPI/GetRequestsByVehicle',
  (_, __, names) => names,
  { fields: (vehicleId, depotId) => ({ depotId, vehicleId }), take: listOf<StockRequest> },
)

/** Gives the warehouse's reason for a refusal, for the fitter to read. */
export function stockFailureText({
  isUnanswered,
  messages,
  request: { kind, status, statusText, responseText },
}: CallFailed): string {
  const { Message, ExceptionMessage } = messages
  if (Message) return ExceptionMessage ? `${Message} ${ExceptionMessage}` : Message
  if (isUnanswered || kind === 'parsererror') return 'Unable to connect to server!'
  return `${statusText || status} - ${responseText}`
}
