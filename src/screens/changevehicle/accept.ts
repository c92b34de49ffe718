import { localDateTimeText } from '@/device/clock'
import { session } from '@/device/stores'
import { ScreenLeft } from '@/components/actions'
import type { Screen } from '@/components/screen'
import { transaction, whenCommitted } from '@/database/connection'
import { logInfo } from '@/database/log'
import { isServerId } from '@/database/text'
import { currentJob } from '@/jobs/currentJob'
import { isServerThere } from '@/server/connection'
import { CallFailed } from '@/server/failures'
import { LoadJobDetails } from '@/server/jobs'
import { ChangeVehicleOnKorvel } from '@/server/vehicles'
import { GetQueueJobByJobId } from '@/upload/repair'
import { uploadInProgress } from '@/upload/run'
import { chosenVehicle, setCurrentVehicle, type CurrentVehicle } from '@/vehicles/current'
import { changeQueuedVehicle, moveJobToVehicle, settleVehicleChange } from '@/vehicles/jobVehicle'
import { GetVehicleDataForSelected } from './choice'
import type { changeVehicleTexts } from './texts'

type OpenScreen = Pick<Screen, 'alert' | 'isLeft'>

/** Gives the chosen vehicle. If the fitter has left the screen, he has dropped the choice, and the change must end. */
function requireChosenVehicle(screen: OpenScreen): CurrentVehicle {
  const vehicle = screen.isLeft() ? null : chosenVehicle()
  if (!vehicle) throw new ScreenLeft()
  return vehicle
}

/** Makes the vehicle the current one as soon as the rows of the job have changed. */
const makeCurrentOnCommit = (vehicle: CurrentVehicle, wasOnlyShown: boolean) =>
  whenCommitted(() => {
    setCurrentVehicle(vehicle)
    // The job screen then shows the policies again.
    if (wasOnlyShown) session.remove('policiesShown')
  })

/**
 * Gives the number by which the server knows the job. Null means that the server did not give it, or that the job or the
 * vehicle is on this device only.
 */
async function findServersJob(screen: OpenScreen): Promise<number | null> {
  if (!isServerId(currentJob().id) || !isServerId(requireChosenVehicle(screen).vehicleId)) return null
  if (!(await isServerThere())) return null
  // The fitter may have left the screen meanwhile.
  requireChosenVehicle(screen)
  try {
    return (await LoadJobDetails(currentJob().id)).jobId
  } catch (error) {
    if (error instanceof CallFailed) return null
    throw error
  }
}

/**
 * Tells whether a copy of the job is on its way to the server. That copy names the former vehicle and could arrive
 * after the change, so the server hears of the change from the next copy.
 */
const isBeingSent = async () => uploadInProgress() && (await GetQueueJobByJobId(currentJob().id)) !== null

async function tellServer(jobId: number, screen: OpenScreen): Promise<boolean> {
  try {
    await ChangeVehicleOnKorvel(jobId, requireChosenVehicle(screen).vehicleId)
    return true
  } catch (error) {
    if (error instanceof CallFailed) return false
    throw error
  }
}

/**
 * Moves the job to the chosen vehicle. Where there is none yet, the vehicle that the screen shows is read first. A job
 * that the device has keeps the change until the server hears of it. Any other job changes on the server or not at all.
 * Tells whether the fitter may leave the screen.
 */
export async function acceptChange(
  shownVehicleId: string | null,
  texts: typeof changeVehicleTexts.english,
  screen: OpenScreen,
): Promise<boolean> {
  const wasOnlyShown = !chosenVehicle()
  if (wasOnlyShown) {
    const vehicle = shownVehicleId && (await GetVehicleDataForSelected(shownVehicleId))
    if (!vehicle) {
      await screen.alert(texts.warning_selectvehicle)
      return false
    }
  }
  void logInfo({
    file: 'changevehicle',
    location: 'DisplayAcceptModal',
    description: `Vehicle Changed for Vantro ID: ${currentJob().id}`,
    details:
      `Time Stamp = ${localDateTimeText()}| Details = Job ID: ${currentJob().id} | Original Vehicle ID: ${currentJob().vehicle?.vehicleId}` +
      ` | New Vehicle ID: ${requireChosenVehicle(screen).vehicleId}`,
  })
  const isOnDevice = await transaction(async tx => {
    const vehicle = requireChosenVehicle(screen)
    const hasMoved = await moveJobToVehicle(currentJob().id, vehicle, currentJob().vehicle!, tx)
    if (hasMoved) makeCurrentOnCommit(vehicle, wasOnlyShown)
    return hasMoved
  })
  const serversJob = isOnDevice && (await isBeingSent()) ? null : await findServersJob(screen)
  if (serversJob === null && isOnDevice) return true
  if (serversJob === null || !(await tellServer(serversJob, screen))) {
    await screen.alert(isOnDevice ? texts.warning_changekept : texts.warning_notchanged)
    return isOnDevice
  }
  const vehicle = requireChosenVehicle(screen)
  if (isOnDevice) {
    // If this fails, the upload finds out by itself that the server knows of the change.
    await settleVehicleChange(currentJob().id, vehicle.vehicleId).catch(() => {})
    return true
  }
  await transaction(async tx => {
    await changeQueuedVehicle(currentJob().id, vehicle.vehicleId, tx)
    makeCurrentOnCommit(vehicle, wasOnlyShown)
  })
  return true
}
