/*
 * Sends queued risk assessment answers through a whole pass of the upload queue and checks both
 * the request and what remains on the device. Two answers belong to the queued job 50001; the one
 * of 50002 has no queue item and has to stay.
 */
import { beforeEach, expect, test } from 'vitest'
import { asked, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { device, session } from '@/device/stores'
import { InsertAnswers } from '@/reference/riskAssessment'
import { ProcessUploadQueue } from './pass'
import { AddQueueItem } from './queue'

const path = '/KorvelAPI/SaveRiskAssessmentAnswers'

beforeEach(async () => {
  useBackOffice()
  device.set('userid', '12')
  session.set('usercompanyid', '3')
  const asked = { questionType: 1, questionIsParent: true } as const
  await InsertAnswers([
    { ...asked, jobId: '50001', questionId: 1, isYesSelected: true },
    {
      ...asked,
      jobId: '50001',
      questionId: 2,
      questionType: 2,
      questionIsParent: false,
      riskReductionAction: `Moved "it", didn't lift`,
      isRiskReduced: false,
    },
    { ...asked, jobId: '50002', questionId: 1 },
  ])
  // The handler finds the answers by the job's id and does not read the item's own id, so 0 does
  // here.
  await AddQueueItem({ type: 'riskAssessmentAnswers', jobId: '50001', itemId: 0 })
})

const pass = () => ProcessUploadQueue(async () => true)
/**
 * Puts the job ids of stored answers and the types of queue items in one list, so a single
 * comparison shows that both have gone or both have stayed.
 */
const left = () => rows(`select jobId from cache_riskassessmentanswers union all select type from uploadqueue`)

test('the answers of a job go together, and leave the device then', async () => {
  await pass()
  const plain = { RiskAssessmentAnswerId: 0, JobId: '50001', UserId: 12, CompanyId: 3 }
  // The ids stored as '12' and '3' go out as numbers, and a field that was left out goes as null,
  // which differs from the false of a given answer.
  expect((await asked()).find(asked => asked.path === path)!.body).toEqual([
    {
      ...plain,
      QuestionId: 1,
      QuestionType: 1,
      QuestionIsParent: true,
      IsYesSelected: true,
      RiskReductionAction: null,
      IsRiskReduced: null,
    },
    {
      ...plain,
      QuestionId: 2,
      QuestionType: 2,
      QuestionIsParent: false,
      IsYesSelected: null,
      RiskReductionAction: `Moved "it", didn't lift`,
      IsRiskReduced: false,
    },
  ])
  expect(await left()).toEqual([['50002']])
})

test('the sign-in page of a wireless network does not pass for the server', async () => {
  const before = await left()
  // The status alone would pass for success, but the body is a web page. The answers and their
  // queue item must both remain for a later pass.
  await control('answers', { path, status: 201, body: '<!doctype html>' })
  await pass()
  expect(await left()).toEqual(before)
})
