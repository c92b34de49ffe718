import type { Insertable } from 'kysely'
import { device } from '@/device/stores'
import { database, transaction, type Queries } from '@/database/connection'
import { failure } from '@/database/log'
import { run } from '@/database/query'
import { requiredText } from '@/database/rows'
import type { Schema } from '@/database/schema/schema'
import { companySettings } from '@/server/companySettings'
import { AddNewJobToUploadQueue, type MadeJob } from '@/upload/newJobs'
import { QueueRiskAnswers, type RiskAnswers } from './riskAssessment'
import { noteStored } from './seen'

/**
 * Stores a job that the fitter makes, queues it for the server, and gives its id. `own` has values that only jobs of
 * its kind need, and the server's id if the server has made the job already.
 */
export const CreateNewJob = (
  job: MadeJob,
  answers: RiskAnswers,
  own: Partial<Insertable<Schema['jobs']>> = {},
  on: Queries = database,
): Promise<string> =>
  transaction(async tx => {
    const location = requiredText(job.location)
    // An individual inspection has no stock, so the warehouse need not hear of it.
    const id = own.id ?? (await AddNewJobToUploadQueue(job, own.isIndividualAudit ? {} : companySettings(), tx))
    await run(
      tx.insertInto('jobs').values({
        id,
        companyjobid: null,
        batchnumber: id,
        userid: device.get('userid'),
        jobtypeid: job.jobTypeId,
        fleetid: job.fleetId,
        vehicleid: job.vehicleId,
        vehiclevrm: requiredText(job.vrm ?? ''),
        location,
        starteddate: job.startedDate,
        tabletinitiated: 'true',
        ...own,
      }),
      failure('CreateNewJob', 'Failed to store the new job', 201),
    )
    // The server makes the job as it is now.
    await noteStored(id, [], tx)
    await run(tx.deleteFrom('currentjob_latesttyrevalues'), {
      ...failure('CreateNewJob', 'Failed to clear down existing job details', 204),
      alert: 'Failed to clear down existing job details',
    })
    await QueueRiskAnswers(id, answers, tx)
    return id
  }, on)
