import { alert } from '@/device/prompts'
import { deviceIdentifier } from '@/device/identity'
import { session } from '@/device/stores'
import { CreateLogEntry, Reported, timedFault } from '@/database/log'
import { isSet } from '@/database/text'
import { GetCountOfUnassignedWorkItems } from '@/jobs/counts'
import { GetCountOfUnassignedWorkItems_WheelPositionDiscrepancy } from '@/jobs/inspections'
import { UpdateCurrentTyreDetails_All } from '@/jobs/latestTyres'
import { GetTabletJobById } from '@/jobs/lookups'
import { GetWheelWork } from '@/jobs/wheelWork'
import type { CurrentVehicle } from '@/vehicles/current'
import { FindVehicleDetails, ZeroVehicleIdCheck } from './vehicle'

interface Named {
  id: string | null
  companyjobid: string | number | null
}

/** The company's number of the job and the server's. A job that was made here goes by the last part of its temporary id. */
export function namesOf({ id, companyjobid }: Named) {
  const isMadeHere = (name: string) => name.includes(deviceIdentifier())
  const name = String(companyjobid ?? id)
  return { name: isMadeHere(name) ? name.split('_')[3]! : name, serverId: isMadeHere(id!) ? null : id }
}

/** The registration, then the fleet number, as far as there are two. */
export const plateOf = ({ vrm, fleetNumber }: Pick<CurrentVehicle, 'vrm' | 'fleetNumber'>) =>
  [...new Set([vrm, fleetNumber].filter(name => name?.trim()))]

/** Work at "UNASSIGNED" counts twice. */
export const UpdateUnassignedWorkItemsCounter = async (jobId: string, wheelPositions: readonly string[]) =>
  GetCountOfUnassignedWorkItems_WheelPositionDiscrepancy(wheelPositions, jobId, await GetCountOfUnassignedWorkItems(jobId))

async function read(jobId: string) {
  const job = await GetTabletJobById(jobId)
  if (!job) throw new Error(`The device holds no job ${jobId}`)
  await ZeroVehicleIdCheck(job.vehicleid, job.vehiclevrm, job.fleetid)
  const vehicle = await FindVehicleDetails(job.vehicleid, job.osvaxleconfig)
  if (!vehicle) throw new Error(`The device holds no vehicle ${job.vehicleid}`)
  await UpdateCurrentTyreDetails_All(vehicle.wheelPositions)
  const work = await GetWheelWork(jobId, 'job-main')
  const unassigned = await UpdateUnassignedWorkItemsCounter(jobId, vehicle.wheelPositions)
  const isTabletInitiated = job.tabletinitiated === 'true'
  if (isSet(job.batchnumber)) session.set('currentJobBatchNumber', job.batchnumber!)
  session.set('isTabletInitiated', String(isTabletInitiated))
  return { ...namesOf(job), plate: plateOf(vehicle), axles: vehicle.axles, work, unassigned, isTabletInitiated }
}

export type OpenJob = Awaited<ReturnType<typeof read>>

/** All that the screen shows of the job. Where that can't be had, the fitter is told. */
export async function openJob(jobId: string): Promise<OpenJob> {
  try {
    return await read(jobId)
  } catch (error) {
    if (error instanceof Reported && error.shown) throw error
    if (!(error instanceof Reported)) {
      void CreateLogEntry({
        file: 'job-main', location: 'OnDeviceReady()', description: 'Error occured while loading page.', details: timedFault(error), code: 0,
      })
    }
    const told = `An error occured while opening job ${jobId}. Returning to Home screen...`
    void alert(told)
    throw new Reported(told, true, error)
  }
}
