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

/** Makes two layouts comparable. The order in which the wheels are listed makes no difference. */
const describeLayout = ({ axles, wheelPositions }: Layout) =>
  JSON.stringify([axles.map(({ axleType }) => axleType), wheelPositions.toSorted()])

/** Stores the axles for the vehicle and for the job. Other jobs that have axles of their own keep them. */
async function storeAxles(vehicleId: string, jobId: string, axles: readonly VehicleAxle[], tx: Queries) {
  const osvaxleconfig = RevertAxleConfigString(axles)
  const notSaved = (description: string) => failure('button_save on click', description, 204, 'schema')
  await run(
    tx.deleteFrom('cache_vehicleaxledata').where('vehicleid', '=', vehicleId),
    notSaved('Failed to delete existing axles from cache'),
  )
  await run(
    tx
      .insertInto('cache_vehicleaxledata')
      .values(axles.map(({ axleType = '', ...axle }) => ({ vehicleid: vehicleId, axleType, ...axle }))),
    notSaved('Failed to add new axles to the cache'),
  )
  await run(
    tx.updateTable('cache_vehicledata').set({ osvaxleconfig }).where('id', '=', vehicleId),
    notSaved('Failed to add new axles to the cache'),
  )
  await run(
    tx.updateTable('jobs').set({ osvaxleconfig, axleconfigchanged: 'true' }).where('id', '=', jobId),
    notSaved('Failed to change axle config flag on job'),
  )
}

/**
 * Work becomes unassigned if its axle has gone or has another letter now. If the vehicle has fewer wheels than before,
 * so does work whose wheel has gone. All other work stays where it was, and the fitter can reassign it on the next
 * screen.
 */
async function AccountForMissingWheelPositions(
  jobId: string,
  positionsBefore: readonly string[],
  positionsNow: readonly string[],
  edited: readonly EditedAxle[],
  tx: Queries,
) {
  const keptLetters = edited.flatMap(({ id }, place) => (id === place ? axleLetter(place) : []))
  const hasFewerWheels = positionsNow.length < positionsBefore.length
  const hasGone = (position: string) =>
    !keptLetters.includes(position[0]!) || (hasFewerWheels && !positionsNow.includes(position))
  for (const position of positionsBefore.filter(hasGone))
    await UpdateWorkItemWheelPosition_ForWheelPosition(jobId, position, UNASSIGNED, tx)
}

/** Tells whether the job has work that may need other wheels now. If the axles are as `before`, nothing is written. */
export async function saveAxles(edited: readonly EditedAxle[], before: Layout): Promise<boolean> {
  const axles = edited.map(({ axleType, numWheels }, axleOrder) => ({ axleOrder, axleType, numWheels }))
  const wheelPositions = await CalculateWheelPositions(axles)
  if (describeLayout({ axles, wheelPositions }) === describeLayout(before)) return false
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
