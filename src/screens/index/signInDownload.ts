import { isOver } from '@/components/actions'
import { logInfo } from '@/database/log'
import { progress } from '@/database/progress'
import { UpdateTabletDetailValue_ForDetailsName, UpdateTabletSyncedStatus } from '@/database/settings'
import { isAllSynced } from '@/jobs/counts'
import type { CompanySettings } from '@/server/companySettings'
import { isSilence, mostSilences, NoList } from '@/server/failures'
import { AlertKorvel_DataCacheComplete, AlertKorvel_DataCacheDeclined } from '@/server/notices'
import { doAtOnce } from './atOnce'
import { GetCountsOfAllPendingNewItems, noCounts } from './newDataCounts'
import { logAndGoOn, signInEnded, type SignInScreen } from './signInScreen'
import { downloadOrder, firstDownloadOrder, refreshOrder, steps, type Download, type StepName } from './steps'

/**
 * Runs the steps in their order, those of an inner list at once. A refresh goes on after any step that fails, a download
 * only after an optional one, or where the server sent no list. Both reject once the server no longer answers. The
 * stored list of a failed step stays.
 */
async function runSteps(order: readonly (StepName | readonly StepName[])[], download: Download) {
  let silences = 0

  async function runStep(name: StepName) {
    const { runs, text, work } = steps[name]
    if (silences === mostSilences || (runs && !runs(download))) return
    progress.value = text?.(download) ?? progress.value
    if (!work) return
    await work(download)
    silences = 0
  }

  async function goOnOrEnd(error: unknown, name: StepName) {
    silences = isSilence(error) ? silences + 1 : 0
    if (error instanceof NoList) {
      await logInfo({
        file: 'index',
        location: name,
        description: 'The server sent no list: the stored one stays',
        isApiCall: true,
      })
      return
    }
    logAndGoOn(error)
    const canGoOn = steps[name].optional || download.kind === 'refresh'
    if (silences === mostSilences || !canGoOn) throw error
  }

  for (const item of order) await doAtOnce([item].flat(), runStep, goOnOrEnd)
}

/** Runs the steps of a download. If it does not come to the end, the fitter is told, and the sign-in ends. */
async function CacheData(order: readonly StepName[], download: Download) {
  try {
    await runSteps(order, download)
  } catch (error) {
    if (isOver(error)) throw error
    await download.screen.alert(download.screen.texts.warning_failedtocachedata)
    throw signInEnded(error)
  }
}

const recordSyncedStatus = async () => UpdateTabletSyncedStatus(await isAllSynced())

export async function firstDownload(settings: CompanySettings, screen: SignInScreen) {
  progress.value = screen.texts.progress_checkingfornewdata
  const counts = await GetCountsOfAllPendingNewItems()
  await CacheData([...downloadOrder, ...firstDownloadOrder], { kind: 'first', settings, counts, screen })
  await UpdateTabletDetailValue_ForDetailsName('initialdatacachecomplete', 'true')
  await AlertKorvel_DataCacheComplete().catch(logAndGoOn)
  await recordSyncedStatus()
}

/** Brings the short lists up to date and offers new data. Tells whether the fitter was asked about it. */
export async function refresh(settings: CompanySettings, screen: SignInScreen): Promise<boolean> {
  const newCounts = await runSteps(refreshOrder, { kind: 'refresh', settings, counts: noCounts, screen })
    .then(GetCountsOfAllPendingNewItems)
    .catch(logAndGoOn)
  // The refresh has already asked about the vehicles.
  const counts = { ...(newCounts || noCounts), numberOfNewVehicles: 0 }
  // A list without a count is no reason to ask, but it is fetched with the others.
  const hasNewData = Object.values(counts).some(Boolean)
  if (hasNewData) {
    if (await screen.offer(counts)) {
      await CacheData(downloadOrder, { kind: 'accepted', settings, counts, screen })
      await AlertKorvel_DataCacheComplete().catch(logAndGoOn)
      progress.value = screen.texts.progress_signingin
    } else {
      await AlertKorvel_DataCacheDeclined().catch(logAndGoOn)
    }
  }
  await recordSyncedStatus()
  return hasNewData
}
