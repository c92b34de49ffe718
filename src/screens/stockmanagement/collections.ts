import { JobStatus } from '@/database/kinds'
import { logInfo } from '@/database/log'
import { isServerId } from '@/database/text'
import { acceptedStatuses, countsAsAccepted } from '@/jobs/lists'
import { GetNonAuditJobIds_ByStatusAndType } from '@/jobs/lookups'
import { companySettings } from '@/server/companySettings'
import { CheckConnectionToServer } from '@/server/connection'
import { nullIfFailed } from '@/server/failures'
import { LoadJobsToDo } from '@/server/jobs'
import { ClearDeletedRequests, ProcessLiveStockRequests, refreshInTurn, type RefreshLog } from '@/stock/requests'

const log: RefreshLog = {
  note: (description, ...details) =>
    logInfo({
      file: description.startsWith('Caching') ? 'processRequests' : 'stockmanagement',
      location: description === 'Inserting job depots' ? 'ProcessJobStockDepots' : 'ProcessRequests',
      description,
      details: details.join(' '.repeat(10)),
    }),
  depots: jobId => ['stockmanagement', `LoadRequests/ProcessRequests/GetJobStockDepots Job: ${jobId}`],
  requests: ['stockmanagement', 'GetRequestsToProcess/GetRequests'],
}

/**
 * Fetches the requests that wait at the depots for the accepted jobs. Requests that are no longer listed are deleted
 * only if the server has answered for all jobs and depots.
 */
export const RefreshRequests = () =>
  refreshInTurn(async (): Promise<null> => {
    if ((await CheckConnectionToServer()).quality === 'none') return null
    const available = await nullIfFailed(LoadJobsToDo())
    const idsOnDevice = await GetNonAuditJobIds_ByStatusAndType([...acceptedStatuses, JobStatus.Paused])
    const idsOnServer = (available ?? [])
      .filter(({ jobStatusId }) => countsAsAccepted(jobStatusId))
      .map(({ jobId }) => String(jobId))
    // The warehouse does not know a job that was made on the device until the server has made it too.
    const jobIds = [...new Set([...idsOnDevice, ...idsOnServer])].filter(isServerId)
    const listed = await ProcessLiveStockRequests(jobIds, companySettings(), log)
    if (available && listed) await ClearDeletedRequests(listed)
    return null
  })
