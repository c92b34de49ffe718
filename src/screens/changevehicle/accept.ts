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
import { changeQueuedVehicle, moveHeldJob, settleVehicleChange } from '@/vehicles/jobVehicle'
import { GetVehicleDataForSelected } from './choice'
import type { changeVehicleTexts } from './texts'

type Asking = Pick<Screen, 'alert' | 'isLeft'>

/** Whoever leaves the screen drops the choice, and nothing of the change goes on. */
function chosen(screen: Asking): CurrentVehicle {
  const vehicle = screen.isLeft() ? null : chosenVehicle()
  if (!vehicle) throw new ScreenLeft()
  return vehicle
}

/** What has to change with the rows of the job. */
const takeOver = (vehicle: CurrentVehicle, wasOnlyNamed: boolean) =>
  whenCommitted(() => {
    setCurrentVehicle(vehicle)
    // The job screen shows the policies of its fleet again.
    if (wasOnlyNamed) session.remove('policiesShown')
  })

/** Null where there is no connection, or where job or vehicle are the device's alone. */
async function serversJob(screen: Asking): Promise<number | null> {
  if (!isServerId(currentJob().id) || !isServerId(chosen(screen).vehicleId)) return null
  if (!(await isServerThere())) return null
  // The fitter may have left meanwhile.
  chosen(screen)
  try {
    return (await LoadJobDetails(currentJob().id)).jobId
  } catch (error) {
    if (error instanceof CallFailed) return null
    throw error
  }
}

/**
 * A copy on its way to the server still names the former vehicle, and would arrive last: the next one tells of the
 * change.
 */
const isBeingSent = async () => uploadInProgress() && (await GetQueueJobByJobId(currentJob().id)) !== null

async function tellServer(jobId: number, screen: Asking): Promise<boolean> {
  try {
    await ChangeVehicleOnKorvel(jobId, chosen(screen).vehicleId)
    return true
  } catch (error) {
    if (error instanceof CallFailed) return false
    throw error
  }
}

/**
 * Moves the job to the chosen vehicle, or to the one that is only named. A job that the device holds keeps the change
 * until the server has it; any other changes on the server or not at all. Gives whether the screen can be left.
 */
export async function acceptChange(
  named: string | null,
  texts: typeof changeVehicleTexts.english,
  screen: Asking,
): Promise<boolean> {
  const wasOnlyNamed = !chosenVehicle()
  if (wasOnlyNamed && !(named && (await GetVehicleDataForSelected(named)))) {
    await screen.alert(texts.warning_selectvehicle)
    return false
  }
  void logInfo({
    file: 'changevehicle',
    location: 'DisplayAcceptModal',
    description: `Vehicle Changed for Vantro ID: ${currentJob().id}`,
    details:
      `Time Stamp = ${localDateTimeText()}| Details = Job ID: ${currentJob().id} | Original Vehicle ID: ${currentJob().vehicle?.vehicleId}` +
      ` | New Vehicle ID: ${chosen(screen).vehicleId}`,
  })
  const isHeld = await transaction(async tx => {
    const vehicle = chosen(screen)
    const moved = await moveHeldJob(currentJob().id, vehicle, currentJob().vehicle!, tx)
    if (moved) takeOver(vehicle, wasOnlyNamed)
    return moved
  })
  const jobId = isHeld && (await isBeingSent()) ? null : await serversJob(screen)
  if (jobId === null && isHeld) return true
  if (jobId === null || !(await tellServer(jobId, screen))) {
    await screen.alert(isHeld ? texts.warning_changekept : texts.warning_notchanged)
    return isHeld
  }
  const vehicle = chosen(screen)
  // Where that fails, the upload finds out by itself that the server knows.
  if (isHeld) await settleVehicleChange(currentJob().id, vehicle.vehicleId).catch(() => {})
  else {
    await transaction(async tx => {
      await changeQueuedVehicle(currentJob().id, vehicle.vehicleId, tx)
      takeOver(vehicle, wasOnlyNamed)
    })
  }
  return true
}
