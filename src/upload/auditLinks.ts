import { database } from '@/database/connection'
import { failure, logInfo } from '@/database/log'
import { one } from '@/database/query'
import { GetServerJobId } from '@/jobs/lookups'
import { SetParentJobId } from '@/server/jobs'
import { CallFailed } from '@/server/failures'
import { keep, remove, type Outcome, type QueuedItem } from './outcome'

const file = 'backgroundupload'
const location = 'ProcessNewInspectionAuditId'

/** Tells the server to which audit an inspection belongs, once it knows both. */
export async function ProcessNewInspectionAuditId({ jobid }: QueuedItem): Promise<Outcome> {
  const inspection = await one(database.selectFrom('jobs').select('parentjobid').where('id', '=', jobid),
    failure(location, `Failed to read inspection job details from uplaod queue (VantroID: ${jobid})`, 203, file))
  if (!inspection) {
    void logInfo({ file, location, description: `No inspection job ${jobid}, removing main upload queue item` })
    return remove()
  }
  const auditId = await GetServerJobId(inspection.parentjobid)
  if (!auditId) return keep
  try {
    const answer = await SetParentJobId(jobid, auditId)
    return answer === false || answer === 0 || answer === '' ? keep : remove()
  } catch (error) {
    if (!(error instanceof CallFailed)) throw error
    return keep
  }
}
