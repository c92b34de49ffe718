import { database } from '@/database/connection'
import { failure, logInfo } from '@/database/log'
import { one } from '@/database/query'
import { isSet } from '@/database/text'
import { CheckIfJobExists, GetPendingJob, GetServerJobId } from '@/jobs/lookups'
import { SetParentJobId } from '@/server/jobs'
import { keep, remove, taken, tryAgain, type Outcome, type QueuedItem } from './outcome'

const file = 'backgroundupload'
const location = 'ProcessNewInspectionAuditId'

/** Tells the server to which audit an inspection belongs. It waits until the server knows both. */
export async function ProcessNewInspectionAuditId({ jobid }: QueuedItem): Promise<Outcome> {
  const inspection = await one(
    database.selectFrom('jobs').select('parentjobid').where('id', '=', jobid),
    failure(location, `Failed to read inspection job details from uplaod queue (VantroID: ${jobid})`, 203, file),
  )
  if (!inspection) {
    void logInfo({ file, location, description: `No inspection job ${jobid}, removing main upload queue item` })
    return remove()
  }
  const { parentjobid } = inspection
  const auditId = await GetServerJobId(parentjobid)
  if (!auditId) {
    if (await GetPendingJob(parentjobid ?? '')) return keep
    // Where the office has cancelled the audit, it is no longer on the device, and there is nothing to tell.
    const isAuditGone = isSet(parentjobid) && !(await CheckIfJobExists(parentjobid!))
    return isAuditGone ? remove() : tryAgain
  }
  return (await SetParentJobId(jobid, auditId)) ? taken() : tryAgain
}
