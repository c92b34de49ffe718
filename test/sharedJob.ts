import { closeJob } from '@/jobs/currentJob'
import { UpdateJobLocalCopy } from '@/jobs/updates'
import { resumeJob } from '@/screens/jobsonhold/resume'
import { AddJobToUploadQueue } from '@/upload/snapshots'
import { keep, rows, useCreated, useMemory } from './database'
import { upload } from './upload'

/** On hold on the server, with ordered work at A1, A2 and B1. The fitter and others work at it. */
export const jobId = '50014'

export const resume = () => resumeJob(jobId, 2)

export async function close(isComplete = false) {
  if (isComplete) await rows(`update jobs set signaturestimestamp = ?`, Date.now())
  await UpdateJobLocalCopy(jobId, isComplete, {})
  await AddJobToUploadQueue(jobId, isComplete)
  closeJob()
}

/** Does the work on the device of a colleague, or of the office. */
export async function elsewhere(work: () => Promise<unknown>, isComplete = false) {
  const here = keep()
  useCreated()
  await resume()
  await work()
  await close(isComplete)
  await upload()
  useMemory(here)
}

export const fit = (wheel: string, depth: number) =>
  rows(
    `update workitems set treaddepthouter = ?, completeddate = 1 where wheelposition = ? and isparent = 'true'`,
    depth,
    wheel,
  )
export const add = (wheel: string, depth: number) =>
  rows(
    `insert into workitems (jobid, workitemtypeid, isparent, wheelposition, treaddepthouter, completeddate) values (?, 1, 'true', ?, ?, 1)`,
    jobId,
    wheel,
    depth,
  )
export const remove = (wheel: string) => rows('delete from workitems where wheelposition = ?', wheel)
