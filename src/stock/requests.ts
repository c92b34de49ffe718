import { database, type Queries } from '@/database/connection'
import { timedFailure } from '@/database/log'
import { run } from '@/database/query'

/** Where the warehouse holds stock for the job. */
export const DeleteJobStockDepotsByJobId = (jobId: string, on: Queries = database) =>
  run(on.deleteFrom('cache_jobstockdepots').where('jobId', '=', jobId),
    timedFailure('DeleteJobStockDepotsByJobId', `Failed to delete stock locations for job ID ${jobId}`))

/** The stock that was asked for. */
export const DeleteRequestByJobId = (jobId: string, on: Queries = database) =>
  run(on.deleteFrom('cache_requeststock').where('jobId', '=', jobId),
    timedFailure('DeleteRequestByJobId', `Failed to delete requests for job ID ${jobId}`))

/** The job is done: nothing more is loaded for it. */
export const CompleteRequestByJobId = (jobId: string, on: Queries = database) =>
  run(on.updateTable('cache_requeststock').set({ jobComplete: 'true' }).where('jobId', '=', jobId),
    timedFailure('CompleteRequestByJobId', `Failed to complete request for job ${jobId}`))
