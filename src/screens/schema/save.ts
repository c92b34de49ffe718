import { transaction, whenCommitted, type Queries } from '@/database/connection'
import { failure } from '@/database/log'
import { run } from '@/database/query'
import { GetCountOfWorkItems_ForJobId } from '@/jobs/counts'
import { currentJob } from '@/jobs/currentJob'
import { UNASSIGNED, UpdateWorkItemWheelPosition_ForWheelPosition } from '@/jobs/workItems'
import { AddAxleConfigChangeToUploadQueue } from '@/upload/axleChanges'
import { RevertAxleConfigString, type VehicleAxle } from '@/vehicles/axleConfig'
import { setCurrentVehicle, type CurrentVehicle } from '@/vehicles/current'
import { axleLetter, CalculateWheelPositions } from '@/vehicles/wheelPositions'
import type { EditedAxle } from './axles'

type Layout = Pick<CurrentVehicle, 'axles' | 'wheelPositions'>

/** In which order the wheels are gone through makes no difference. */
const shape = ({ axles, wheelPositions }: Layout) =>
  JSON.stringify([axles.map(({ axleType }) => axleType), wheelPositions.toSorted()])

/** The job has axles of its own from now on; other jobs of the vehicle keep theirs. */
async function storeAxles(vehicleId: string, jobId: string, axles: readonly VehicleAxle[], tx: Queries) {
  const osvaxleconfig = RevertAxleConfigString(axles)
  const unsaved = (description: string) => failure('button_save on click', description, 204, 'schema')
  await run(
    tx.deleteFrom('cache_vehicleaxledata').where('vehicleid', '=', vehicleId),
    unsaved('Failed to delete existing axles from cache'),
  )
  await run(
    tx
      .insertInto('cache_vehicleaxledata')
      .values(axles.map(({ axleType = '', ...axle }) => ({ vehicleid: vehicleId, axleType, ...axle }))),
    unsaved('Failed to add new axles to the cache'),
  )
  await run(
    tx.updateTable('cache_vehicledata').set({ osvaxleconfig }).where('id', '=', vehicleId),
    unsaved('Failed to add new axles to the cache'),
  )
  await run(
    tx.updateTable('jobs').set({ osvaxleconfig, axleconfigchanged: 'true' }).where('id', '=', jobId),
    unsaved('Failed to change axle config flag on job'),
  )
}

/**
 * Work whose axle has another letter now has lost its wheel. Else, where as many wheels have come as have gone, it
 * stays where it was: the fitter sees to it next.
 */
async function AccountForMissingWheelPositions(
  jobId: string,
  before: readonly string[],
  now: readonly string[],
  edited: readonly EditedAxle[],
  tx: Queries,
) {
  const letters = edited.flatMap(({ id }, place) => (id === place ? axleLetter(place) : []))
  const hasGone = (position: string) =>
    !letters.includes(position[0]!) || (now.length < before.length && !now.includes(position))
  for (const position of before.filter(hasGone))
    await UpdateWorkItemWheelPosition_ForWheelPosition(jobId, position, UNASSIGNED, tx)
}

/**
 * Gives whether the job has work whose wheels are to be looked at. Nothing is written where the axles are as `before`.
 */
export async function saveAxles(edited: readonly EditedAxle[], before: Layout): Promise<boolean> {
  const axles = edited.map(({ axleType, numWheels }, axleOrder) => ({ axleOrder, axleType, numWheels }))
  const wheelPositions = await CalculateWheelPositions(axles)
  if (shape({ axles, wheelPositions }) === shape(before)) return false
  return transaction(async tx => {
    const { vehicleId } = currentJob().vehicle!
    const jobId = currentJob().id
    await AddAxleConfigChangeToUploadQueue(vehicleId, Date.now(), axles, tx)
    await storeAxles(vehicleId, jobId, axles, tx)
    const hasWork = before.wheelPositions.length > 0 && (await GetCountOfWorkItems_ForJobId(jobId, tx)) > 0
    if (hasWork) await AccountForMissingWheelPositions(jobId, before.wheelPositions, wheelPositions, edited, tx)
    whenCommitted(() => setCurrentVehicle({ ...currentJob().vehicle!, axles, wheelPositions }))
    return hasWork
  })
}
