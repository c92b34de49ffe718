import { session } from '@/device/stores'

/** A vehicle that the fitter has added to an audit although it stands at another location. */
interface AddedVehicle {
  jobid: string
  vehicleid: string
  audited: false
  locationid: -1
}

const read = () => JSON.parse(session.get('addedVehicleList') ?? '[]') as AddedVehicle[]

function write(vehicles: AddedVehicle[]) {
  if (vehicles.length) session.set('addedVehicleList', JSON.stringify(vehicles))
  else session.remove('addedVehicleList')
}

export const addedVehicles = (auditId: string) =>
  read()
    .filter(({ jobid }) => jobid === auditId)
    .map(({ vehicleid }) => vehicleid)

export const isAddedToAudit = (vehicleId: string) => read().some(({ vehicleid }) => vehicleid === vehicleId)

export const addVehicleToAudit = (auditId: string, vehicleId: string) =>
  write([...read(), { jobid: auditId, vehicleid: vehicleId, audited: false, locationid: -1 }])

/** Call it when the audit has ended. */
export const forgetAddedVehicles = (auditId: string) => write(read().filter(({ jobid }) => jobid !== auditId))

/** Call it when the server has given the audit or the vehicle its own id. */
export const replaceAddedId = (key: 'jobid' | 'vehicleid', oldId: string, newId: string) =>
  write(read().map(vehicle => (vehicle[key] === oldId ? { ...vehicle, [key]: newId } : vehicle)))
