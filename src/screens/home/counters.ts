import { shallowReactive } from 'vue'
import { beep } from '@/device/beep'
import { JobStatus } from '@/database/kinds'
import {
  GetCountOfLocalAcceptedJobs,
  GetCountOfLocalCompletedJobs,
  GetCountOfLocalCompletedUnprocessedJobs,
  GetCountOfLocalFleetAuditsOnHold,
  GetCountOfLocalJobsOnHold,
} from '@/jobs/counts'
import { GetIdsOfJobsOnHold } from '@/jobs/lists'
import { GetIdsOfJobsEndedHere, GetListOfJobIds_ForListOfStatusIds, readOwnJobIds } from '@/jobs/lookups'
import { followJobsOnHold, readSentJobs } from '@/jobs/serversLists'
import { GetAllFleetAuditJobs_Count } from '@/server/audits'
import { isServerThere } from '@/server/connection'
import { nullIfFailed } from '@/server/failures'
import { GetListOfAvailableJobIds, GetNumberOfJobsOnHold } from '@/server/jobs'
import { GetCasingsCount } from '@/stock/casings'

/** The counts on the badges of the tiles; 0 shows no badge. If a list of jobs does not come, its count stays. */
export const newCounters = () =>
  shallowReactive({
    completed: 0,
    /** Completed jobs that the server does not have yet. */
    unsent: 0,
    onHold: 0,
    fleetAudits: 0,
    toDo: 0,
    /** What `toDo` was when the server last answered. */
    toDoByServer: 0,
    casings: 0,
    /** True if the server did not answer, so that only the device's own jobs are counted. */
    onHoldOffline: false,
    toDoOffline: false,
  })
export type Counters = ReturnType<typeof newCounters>

const isOffline = async () => !(await isServerThere())

/**
 * Counts the jobs that are on hold on the server or on the device. Jobs that have ended here don't count, since the
 * server may not know that yet.
 */
async function countJobsOnHold(): Promise<number> {
  const onServer = await GetNumberOfJobsOnHold()
  await followJobsOnHold(onServer)
  const ids = new Set([...onServer, ...(await GetIdsOfJobsOnHold())])
  for (const endedId of await GetIdsOfJobsEndedHere()) ids.delete(endedId)
  return ids.size
}

export async function UpdateJobsOnHoldCounter(counters: Counters) {
  counters.onHoldOffline = await isOffline()
  if (counters.onHoldOffline) {
    counters.fleetAudits = await GetCountOfLocalFleetAuditsOnHold()
    counters.onHold = await GetCountOfLocalJobsOnHold()
    return
  }
  const onHold = await countJobsOnHold()
  counters.fleetAudits = (await nullIfFailed(GetAllFleetAuditJobs_Count())) ?? 0
  counters.onHold = onHold
}

const pausedOrSent = [JobStatus.Paused, JobStatus.Sent]

/**
 * With `audioAlert` the device beeps when the server has more jobs than it had before, but not if there were none.
 */
export async function UpdateJobsToDoCounter(counters: Counters, audioAlert: boolean) {
  counters.toDoOffline = await isOffline()
  if (counters.toDoOffline) {
    counters.toDo = await GetCountOfLocalAcceptedJobs()
    return
  }
  const sentBefore = await readSentJobs()
  const available = await GetListOfAvailableJobIds(false)
  const idsNotToDo = new Set([
    ...(await readOwnJobIds(pausedOrSent)),
    ...(await GetIdsOfJobsOnHold()),
    ...(await GetIdsOfJobsEndedHere()),
  ])
  // If the server still lists a job that the warehouse has refused to the fitter, he can accept it again. A completed
  // one was opened again by the office.
  const refused = await GetListOfJobIds_ForListOfStatusIds([JobStatus.Rejected])
  for (const id of [...refused, ...sentBefore]) idsNotToDo.delete(id)
  counters.toDo = available.filter(id => !idsNotToDo.has(id)).length
  const before = counters.toDoByServer
  counters.toDoByServer = counters.toDo
  if (audioAlert && before && counters.toDo > before) await beep()
}

export async function UpdateCompletedJobsCounter(counters: Counters) {
  counters.completed = await GetCountOfLocalCompletedJobs().catch(() => counters.completed)
  counters.unsent = await GetCountOfLocalCompletedUnprocessedJobs()
}

export async function UpdateCasingsCounter(counters: Counters) {
  counters.casings = await GetCasingsCount().catch(() => 0)
}
