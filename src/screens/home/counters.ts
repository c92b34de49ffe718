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
import { GetIdsOfJobsEndedHere, GetListOfJobIds_ForListOfStatusIds } from '@/jobs/lookups'
import { GetAllFleetAuditJobs_Count } from '@/server/audits'
import { isServerThere } from '@/server/connection'
import { nullIfFailed } from '@/server/failures'
import { GetListOfAvailableJobIds, GetNumberOfJobsOnHold } from '@/server/jobs'
import { GetCasingsCount } from '@/stock/casings'

/** What the badges of the tiles show; 0 shows none. A refresh that fails leaves them as they were. */
export const newCounters = () =>
  shallowReactive({
    completed: 0,
    /** Completed, and still on the device alone. */
    unsent: 0,
    onHold: 0,
    fleetAudits: 0,
    toDo: 0,
    casings: 0,
    /** The device's own counts, as the server did not answer. */
    onHoldOffline: false,
    toDoOffline: false,
  })
export type Counters = ReturnType<typeof newCounters>

const isOffline = async () => !(await isServerThere())

/** Those that the server holds as paused, and those that only the device does yet; without what it has ended since. */
async function jobsOnHold(): Promise<number> {
  const ids = new Set([...(await GetNumberOfJobsOnHold()), ...(await GetIdsOfJobsOnHold())])
  for (const ended of await GetIdsOfJobsEndedHere()) ids.delete(ended)
  return ids.size
}

export async function UpdateJobsOnHoldCounter(counters: Counters) {
  counters.onHoldOffline = await isOffline()
  if (counters.onHoldOffline) {
    counters.fleetAudits = await GetCountOfLocalFleetAuditsOnHold()
    counters.onHold = await GetCountOfLocalJobsOnHold()
    return
  }
  const onHold = await jobsOnHold()
  counters.fleetAudits = (await nullIfFailed(GetAllFleetAuditJobs_Count())) ?? 0
  counters.onHold = onHold
}

const begun = [JobStatus.Paused, JobStatus.Sent]

/** New jobs are heard, but not the first ones. */
export async function UpdateJobsToDoCounter(counters: Counters, audioAlert: boolean) {
  counters.toDoOffline = await isOffline()
  if (counters.toDoOffline) {
    counters.toDo = await GetCountOfLocalAcceptedJobs()
    return
  }
  const before = counters.toDo
  const available = await GetListOfAvailableJobIds(false)
  const others = new Set([
    ...(await GetListOfJobIds_ForListOfStatusIds(begun)),
    ...(await GetIdsOfJobsOnHold()),
    ...(await GetIdsOfJobsEndedHere()),
  ])
  // The server gives him what the warehouse had refused him.
  for (const refused of await GetListOfJobIds_ForListOfStatusIds([JobStatus.Rejected])) others.delete(refused)
  counters.toDo = available.filter(id => !others.has(id)).length
  if (audioAlert && before && counters.toDo > before) await beep()
}

export async function UpdateCompletedJobsCounter(counters: Counters) {
  counters.completed = await GetCountOfLocalCompletedJobs().catch(() => counters.completed)
  counters.unsent = await GetCountOfLocalCompletedUnprocessedJobs()
}

export async function UpdateCasingsCounter(counters: Counters) {
  counters.casings = await GetCasingsCount().catch(() => 0)
}
