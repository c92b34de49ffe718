import { database, transaction, type Queries } from '@/database/connection'
import { WorkClass, WorkItemType } from '@/database/kinds'
import { failure } from '@/database/log'
import { all, allDecoded, oneDecoded } from '@/database/query'
import { isSet, wholeNumber } from '@/database/text'
import { GetFleetName_ForFleetId_Recursively } from '@/reference/fleets'
import { addedVehicles } from './addedVehicles'
import { canResume, CheckForChildJobs, isInspected, vehicleByInspection } from './inspections'

/**
 * Gives the vehicles of an audit: those that the fitter has added, the last one first, those at the audit's location,
 * and all that are inspected already, even if they stand elsewhere or the device does not know them. Null where the
 * device does not have the audit.
 */
export const GetVehiclesByLocation = (auditId: string, on: Queries = database) =>
  transaction(async tx => {
    const { audit, inspections } = await CheckForChildJobs(auditId, tx)
    if (!audit) return null
    const added = addedVehicles(audit.id)
    // Inspections that came from the server have the vehicle's id as a number.
    const ids = [...added, ...inspections.map(({ vehicleid }) => String(vehicleid))]
    const vehicles = await allDecoded(
      tx
        .selectFrom('cache_vehicledata')
        .selectAll()
        .where(vehicle =>
          vehicle.or([vehicle('locationid', '=', wholeNumber(audit.locationid)), vehicle('id', 'in', ids)]),
        ),
      failure('GetVehiclesByLocation', 'Failed to load vehicle details from database', 203, 'fleetauditmain'),
    )
    for (const inspection of inspections) {
      if (!vehicles.some(({ id }) => id === String(inspection.vehicleid)))
        vehicles.push(vehicleByInspection(inspection))
    }
    vehicles.sort((one, other) => added.lastIndexOf(other.id) - added.lastIndexOf(one.id))
    const vehiclesWithFleet = await GetFleetName_ForFleetId_Recursively(vehicles, tx)
    return vehiclesWithFleet.map(vehicle => {
      const own = inspections.filter(({ vehicleid }) => String(vehicleid) === vehicle.id)
      return {
        ...vehicle,
        isOtherFleet: wholeNumber(vehicle.fleetid) !== wholeNumber(audit.fleetid),
        /** The ids of the inspections that "Details" and "Resume" open. */
        inspected: own.findLast(isInspected)?.id ?? null,
        unfinished: own.findLast(canResume)?.id ?? null,
      }
    })
  }, on)

const notRead = failure('PopulateDetailsModal', 'Failed to read the details of an inspection', 203, 'fleetauditmain')
const measured = (depth: number | null) => (depth ? String(depth) : 'N/A')

/** Gives where the vehicle was inspected and what was measured at each wheel. */
export const inspectionDetails = (jobId: string, on: Queries = database) =>
  transaction(async tx => {
    const job = await oneDecoded(tx.selectFrom('jobs').select('location').where('id', '=', jobId), notRead)
    const work = await all(
      tx
        .selectFrom('workitems')
        .innerJoin('cache_workitemtypes as type', 'type.id', 'workitemtypeid')
        .select(['wheelposition', 'treaddepthouter', 'treaddepthmiddle', 'treaddepthinner', 'pressure'])
        .where('workitems.jobid', '=', jobId)
        .where('type.classificationid', '=', WorkClass.Work)
        .where('type.id', '!=', WorkItemType.TyreRemoval)
        .orderBy('wheelposition')
        .orderBy('workitems.id'),
      notRead,
    )
    return {
      location: isSet(job?.location) ? job!.location! : 'Not available',
      wheels: work
        .filter(({ wheelposition }, place) => wheelposition !== work[place - 1]?.wheelposition)
        .map(wheel => ({
          position: wheel.wheelposition ?? '',
          outer: measured(wheel.treaddepthouter),
          middle: measured(wheel.treaddepthmiddle),
          inner: measured(wheel.treaddepthinner),
          pressure: wheel.pressure === null ? 'N/A' : String(wheel.pressure),
        })),
    }
  }, on)
