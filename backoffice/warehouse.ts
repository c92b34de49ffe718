import type { Answer } from './accounts.ts'
import { mistake, type Asked } from './backOffice.ts'
import { addOnItems, casingDestinationIds, casingSizes, customers, depots, requests, stock, vans } from './sample/stock.ts'

function vanWith(field: 'registration' | 'VehicleId', value = '') {
  const van = vans.find(van => String(van[field]) === value)
  if (!van) throw mistake(`The warehouse has no vehicle "${value}".`)
  return van
}

const content = ({ query: { containerName, depotId } }: Asked) =>
  vans.some(van => van.VehicleContainer === containerName && van.DepotId === Number(depotId))
    ? stock.filter(({ Container }) => Container === containerName)
    : []

const depotsFor = ({ query }: Asked) =>
  depots.filter(({ Id }) => requests.some(({ DepotId, VantroID }) => DepotId === Id && VantroID === Number(query.jobId)))

export const warehouse: Record<string, Answer> = {
  '/LiveStockAPI/LiveStockLogin': ({ query }, { userId }) => {
    const { VehicleContainer, DepotId, VehicleId } = vanWith('registration', query.vanVrm)
    return { Employee: `E${userId}`, VehicleContainer, DepotId, VehicleId }
  },
  '/LiveStockAPI/LiveStockLogout': ({ query }) => Boolean(vanWith('registration', query.vanVrm)),
  '/LiveStockAPI/GetVehicleTransactionCount': ({ query }) => vanWith('VehicleId', query.vehicleId).transactionCount,
  '/LiveStockAPI/GetAllItemsByContainer': content,
  '/LiveStockAPI/GetItemsByContainer': content,
  '/LiveStockAPI/GetInvoiceRequestDepots': depotsFor,
  '/LiveStockAPI/GetInvoiceDepots': depotsFor,
  '/LiveStockAPI/GetRequestsByVehicle': ({ query }) => requests.filter(({ DepotId }) => DepotId === Number(query.depotId)),
  '/LiveStockAPI/GetAddOnItems': () => addOnItems,
  '/LiveStockAPI/GetCasingSizes': () => casingSizes,
  '/LiveStockAPI/GetCasingDestinationIds': () => casingDestinationIds,
  '/LiveStockAPI/GetAllCustomers': () => customers,
}
