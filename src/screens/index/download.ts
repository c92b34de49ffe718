import { Reported } from '@/database/log'
import { progress } from '@/database/progress'
import { UpdateTabletDetailValue_ForDetailsName, UpdateTabletSyncedStatus } from '@/database/settings'
import { GetCountOfUnsyncedJobs } from '@/jobs/counts'
import type { CompanySettings } from '@/server/companySettings'
import { CallFailed } from '@/server/failures'
import { AlertKorvel_DataCacheComplete, AlertKorvel_DataCacheDeclined } from '@/server/notices'
import { GetCountsOfAllPendingNewItems, noCounts } from './counts'
import { downloadOrder, firstDownloadOrder, refreshOrder, steps, type Download, type Step, type StepName } from './steps'
import { goOn, type Visit } from './visit'

async function take(step: Step, download: Download) {
  if (step.runs && !step.runs(download)) return
  progress.value = step.text?.(download) ?? progress.value
  await step.work(download)
}

/** A server that answers nothing any more would keep the person waiting at each list. */
const isSilence = (error: unknown) => error instanceof CallFailed && error.timedOut

/** The first step that fails ends it, with a word to the person. What was stored before stays. */
async function CacheData(order: readonly StepName[], download: Download) {
  const { kind, visit } = download
  for (const name of order) {
    const step: Step = steps[name]
    try {
      await take(step, download)
    } catch (error) {
      goOn(error)
      if (step.optional && !isSilence(error)) continue
      await visit.alert(visit.texts.warning_failedtocachedata)
      if (step.failed) await visit.alert(step.failed)
      throw new Reported(`${name} failed`, kind === 'accepted', error)
    }
  }
}

const recordSyncedStatus = async () => UpdateTabletSyncedStatus((await GetCountOfUnsyncedJobs()) === 0)

export async function firstDownload(settings: CompanySettings, visit: Visit) {
  progress.value = visit.texts.progress_checkingfornewdata
  const counts = await GetCountsOfAllPendingNewItems()
  await CacheData([...downloadOrder, ...firstDownloadOrder], { kind: 'first', settings, counts, visit })
  await UpdateTabletDetailValue_ForDetailsName('initialdatacachecomplete', 'true')
  await AlertKorvel_DataCacheComplete().catch(goOn)
  await recordSyncedStatus()
}

/** Passes over what fails, until the server has been silent twice running. Resolves to whether it still answers. */
async function refreshLists(download: Download): Promise<boolean> {
  let silences = 0
  for (const name of refreshOrder) {
    try {
      await take(steps[name], download)
      silences = 0
    } catch (error) {
      goOn(error)
      silences = isSilence(error) ? silences + 1 : 0
      if (silences === 2) return false
    }
  }
  return true
}

/** Brings the lists up to date and offers what is new. Resolves to whether the person was asked about it. */
export async function refresh(settings: CompanySettings, visit: Visit): Promise<boolean> {
  const heard = await refreshLists({ kind: 'refresh', settings, counts: noCounts, visit })
  const found = (heard && (await GetCountsOfAllPendingNewItems().catch(goOn))) || noCounts
  // Vehicles have had a question of their own.
  const counts = { ...found, numberOfNewVehicles: 0 }
  const isNew = Object.values(counts).some(count => count !== 0)
  if (isNew) {
    if (await visit.offer(counts)) {
      await CacheData(downloadOrder, { kind: 'accepted', settings, counts, visit })
      await AlertKorvel_DataCacheComplete().catch(goOn)
      progress.value = visit.texts.progress_signingin
    } else {
      await AlertKorvel_DataCacheDeclined().catch(goOn)
    }
  }
  await recordSyncedStatus()
  return isNew
}
