import { transaction } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { failure } from '@/database/log'
import { run } from '@/database/query'
import { hasEnded } from './lists'
import { GetListOfJobIds_ForListOfStatusIds } from './lookups'

/**
 * Call it before the server makes a list of jobs. It knows by then that these are completed: if it still lists one, the
 * office has opened it again.
 */
export const readSentJobs = () => GetListOfJobIds_ForListOfStatusIds([JobStatus.Sent])

interface ListedJob {
  jobId: number
  jobStatusId: number
}

const isBegun = (status: number) => [JobStatus.Started, JobStatus.Paused, JobStatus.Resumed].some(id => id === status)

/**
 * Gives jobs that the office has opened again, for a correction, the server's status. Without it they would stand in no
 * list of the device, and the clean-up would delete them.
 */
export const reopenJobs = (listed: readonly ListedJob[], sentBefore: readonly string[]) =>
  transaction(async tx => {
    const reopened = listed.filter(
      ({ jobId, jobStatusId }) => sentBefore.includes(String(jobId)) && !hasEnded(jobStatusId),
    )
    for (const { jobId, jobStatusId } of reopened) {
      await run(
        tx
          .updateTable('jobs')
          .set({ status: jobStatusId, begun: isBegun(jobStatusId) ? 'true' : null })
          .where('id', '=', String(jobId))
          .where('status', '=', JobStatus.Sent),
        failure('reopenJobs', `Failed to reopen job ${jobId}`, 202),
      )
    }
  })
