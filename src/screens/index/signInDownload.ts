import { logInfo } from '@/database/log'
import { progress } from '@/database/progress'
import { UpdateTabletDetailValue_ForDetailsName, UpdateTabletSyncedStatus } from '@/database/settings'
import { GetCountOfUnsyncedJobs } from '@/jobs/counts'
import type { CompanySettings } from '@/server/companySettings'
import { NoList, silenceWatch } from '@/server/failures'
import { AlertKorvel_DataCacheComplete, AlertKorvel_DataCacheDeclined } from '@/server/notices'
import { GetCountsOfAllPendingNewItems, noCounts } from './newDataCounts'
import { ended, goOn, type SignInScreen } from './signInScreen'
import { downloadOrder, firstDownloadOrder, refreshOrder, steps, type Download, type Step, type StepName } from './steps'

/** Gives whether there was anything to do. */
async function take(name: StepName, download: Download): Promise<boolean> {
  const step: Step = steps[name]
  if (step.runs && !step.runs(download)) return false
  progress.value = step.text?.(download) ?? progress.value
  try {
    await step.work?.(download)
  } catch (error) {
    if (!(error instanceof NoList)) throw error
    await logInfo({ file: 'index', location: name, description: 'The server sent no list: the stored one stays', isApiCall: true })
  }
  return step.work !== undefined
}

/** The first step that fails ends it, with one word to the person. What was stored before stays. */
async function CacheData(order: readonly StepName[], download: Download) {
  const isSilent = silenceWatch()
  for (const name of order) {
    try {
      if (await take(name, download)) isSilent()
    } catch (error) {
      goOn(error)
      if (!isSilent(error) && (steps[name] as Step).optional) continue
      await download.screen.alert(download.screen.texts.warning_failedtocachedata)
      throw ended(error)
    }
  }
}

const recordSyncedStatus = async () => UpdateTabletSyncedStatus((await GetCountOfUnsyncedJobs()) === 0)

export async function firstDownload(settings: CompanySettings, screen: SignInScreen) {
  progress.value = screen.texts.progress_checkingfornewdata
  const counts = await GetCountsOfAllPendingNewItems()
  await CacheData([...downloadOrder, ...firstDownloadOrder], { kind: 'first', settings, counts, screen })
  await UpdateTabletDetailValue_ForDetailsName('initialdatacachecomplete', 'true')
  await AlertKorvel_DataCacheComplete().catch(goOn)
  await recordSyncedStatus()
}

/** Passes over what fails, as long as the server answers. Resolves to whether it still does. */
async function refreshLists(download: Download): Promise<boolean> {
  const isSilent = silenceWatch()
  for (const name of refreshOrder) {
    try {
      if (await take(name, download)) isSilent()
    } catch (error) {
      goOn(error)
      if (isSilent(error)) return false
    }
  }
  return true
}

/** Brings the lists up to date and offers what is new. Resolves to whether the person was asked about it. */
export async function refresh(settings: CompanySettings, screen: SignInScreen): Promise<boolean> {
  const heard = await refreshLists({ kind: 'refresh', settings, counts: noCounts, screen })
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
