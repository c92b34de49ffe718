import { logInfo } from '@/database/log'
import { progress } from '@/database/progress'
import { UpdateTabletDetailValue_ForDetailsName, UpdateTabletSyncedStatus } from '@/database/settings'
import { isAllSynced } from '@/jobs/counts'
import type { CompanySettings } from '@/server/companySettings'
import { isSilence, mostSilences, NoList } from '@/server/failures'
import { AlertKorvel_DataCacheComplete, AlertKorvel_DataCacheDeclined } from '@/server/notices'
import { GetCountsOfAllPendingNewItems, noCounts } from './newDataCounts'
import { ended, goOn, type SignInScreen } from './signInScreen'
import {
  downloadOrder,
  firstDownloadOrder,
  refreshOrder,
  steps,
  type Download,
  type Step,
  type StepName,
} from './steps'

/**
 * Takes the steps in their order. A refresh passes over what fails, a download over what is optional, as long as the
 * server answers. What was stored before stays. Resolves to whether it came to the end.
 */
async function takeSteps(order: readonly StepName[], download: Download): Promise<boolean> {
  let silences = 0
  for (const name of order) {
    const { runs, text, work, optional }: Step = steps[name]
    if (runs && !runs(download)) continue
    progress.value = text?.(download) ?? progress.value
    if (!work) continue
    try {
      await work(download)
      silences = 0
    } catch (error) {
      silences = isSilence(error) ? silences + 1 : 0
      if (error instanceof NoList) {
        await logInfo({
          file: 'index',
          location: name,
          description: 'The server sent no list: the stored one stays',
          isApiCall: true,
        })
        continue
      }
      goOn(error)
      if (silences === mostSilences || !(optional || download.kind === 'refresh')) return false
    }
  }
  return true
}

/** What fails is told with one word. */
async function CacheData(order: readonly StepName[], download: Download) {
  if (await takeSteps(order, download)) return
  await download.screen.alert(download.screen.texts.warning_failedtocachedata)
  throw ended()
}

const recordSyncedStatus = async () => UpdateTabletSyncedStatus(await isAllSynced())

export async function firstDownload(settings: CompanySettings, screen: SignInScreen) {
  progress.value = screen.texts.progress_checkingfornewdata
  const counts = await GetCountsOfAllPendingNewItems()
  await CacheData([...downloadOrder, ...firstDownloadOrder], { kind: 'first', settings, counts, screen })
  await UpdateTabletDetailValue_ForDetailsName('initialdatacachecomplete', 'true')
  await AlertKorvel_DataCacheComplete().catch(goOn)
  await recordSyncedStatus()
}

/** Brings the lists up to date and offers what is new. Resolves to whether the person was asked about it. */
export async function refresh(settings: CompanySettings, screen: SignInScreen): Promise<boolean> {
  const heard = await takeSteps(refreshOrder, { kind: 'refresh', settings, counts: noCounts, screen })
  const found = (heard && (await GetCountsOfAllPendingNewItems().catch(goOn))) || noCounts
  // Vehicles have had a question of their own.
  const counts = { ...found, numberOfNewVehicles: 0 }
  // A list without a count is fetched with what is new, and is none itself.
  const isNew = Object.values(counts).some(Boolean)
  if (isNew) {
    if (await screen.offer(counts)) {
      await CacheData(downloadOrder, { kind: 'accepted', settings, counts, screen })
      await AlertKorvel_DataCacheComplete().catch(goOn)
      progress.value = screen.texts.progress_signingin
    } else {
      await AlertKorvel_DataCacheDeclined().catch(goOn)
    }
  }
  await recordSyncedStatus()
  return isNew
}
