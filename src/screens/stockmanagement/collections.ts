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
 * Brings what waits at the depots for the accepted jobs. What the server lists no more is forgotten only where it could
 * be asked of all.
 */
export const RefreshRequests = () =>
  refreshInTurn(async (): Promise<null> => {
    if ((await CheckConnectionToServer()).quality === 'none') return null
    const available = await nullIfFailed(LoadJobsToDo())
    const held = await GetNonAuditJobIds_ByStatusAndType([...acceptedStatuses, JobStatus.Paused])
    const accepted = (available ?? [])
      .filter(({ jobStatusId }) => countsAsAccepted(jobStatusId))
      .map(({ jobId }) => String(jobId))
    // The warehouse knows nothing of a job that the server has yet to make.
    const jobIds = [...new Set([...held, ...accepted])].filter(isServerId)
    const listed = await ProcessLiveStockRequests(jobIds, companySettings(), log)
    if (available && listed) await ClearDeletedRequests(listed)
    return null
  })
