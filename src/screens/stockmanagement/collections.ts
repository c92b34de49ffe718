import { JobStatus } from '@/database/kinds'
import { logInfo } from '@/database/log'
import { isServerId } from '@/database/text'
import { acceptedStatuses, countsAsAccepted } from '@/jobs/lists'
import { GetNonAuditJobIds_ByStatusAndType } from '@/jobs/lookups'
import { companySettings } from '@/server/companySettings'
import { CheckConnectionToServer } from '@/server/connection'
import { inPassing } from '@/server/failures'
import { LoadJobsToDo } from '@/server/jobs'
import { ClearDeletedRequests, ProcessLiveStockRequests, type Note } from '@/stock/requests'

const note: Note = (description, ...details) => logInfo({
  file: description.startsWith('Caching') ? 'processRequests' : 'stockmanagement',
  location: description === 'Inserting job depots' ? 'ProcessJobStockDepots' : 'ProcessRequests',
  description,
  details: details.join(' '.repeat(10)),
})

/** Brings what waits at the depots for the accepted jobs. What the server lists no more is forgotten only where it could be asked of all. */
export async function RefreshRequests(): Promise<null> {
  if ((await CheckConnectionToServer()).quality === 'none') return null
  const available = await inPassing(LoadJobsToDo())
  const held = await GetNonAuditJobIds_ByStatusAndType([...acceptedStatuses, JobStatus.Paused])
  const accepted = (available ?? []).filter(({ jobStatusId }) => countsAsAccepted(jobStatusId)).map(({ jobId }) => String(jobId))
  // The warehouse knows nothing of a job that the server has yet to make.
  const jobIds = [...new Set([...held, ...accepted])].filter(isServerId)
  const listed = await ProcessLiveStockRequests(jobIds, companySettings(), note)
  if (available && listed) await ClearDeletedRequests(listed)
  return null
}
