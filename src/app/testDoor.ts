import { CompiledQuery } from 'kysely'
import { database } from '@/database/connection'
import { TakePhoto } from '@/device/camera'
import { openPage } from '@/device/page'
import { scanCode } from '@/device/scanner'
import { session } from '@/device/stores'
import { openJob as makeJobCurrent } from '@/jobs/currentJob'
import { SaveJobDetailsLocally } from '@/jobs/saveLocally'
import { LoadJobDetails } from '@/server/jobs'
import { duringUpload, UploadCachedData } from '@/upload/run'

/** Opens a job as the list of jobs does, but asks nothing first. */
async function openJob(jobId: string) {
  const job = await LoadJobDetails(jobId)
  await SaveJobDetailsLocally(job)
  session.remove('vehicledata')
  const screen = makeJobCurrent(jobId, job.jobTypeId)
  session.set('policiesShown', 'true')
  openPage(screen)
}

/** Journeys read and write the device's database through this. Only builds for tests have it. */
const door = {
  sql: async (statement: string, values: unknown[] = []) =>
    (await database.executeQuery<Record<string, unknown>>(CompiledQuery.raw(statement, values))).rows,
  TakePhoto,
  scanCode,
  openJob,
  openPage,
  upload: () => duringUpload(() => UploadCachedData(async () => true)),
}

declare global {
  interface Window {
    brenlow: typeof door
  }
}

window.brenlow = door
