/*
 * Checks the risk form from its pure rules to its storage. The first tests build questions by hand
 * and ask only judge whether work may start and which answers count. The later ones seed the
 * question cache before each test, load a form, fill it in, store what judge gives and load it
 * again. The last one runs the queueing inside a transaction, as the start of a job does, and
 * makes it fail halfway.
 */
import { beforeEach, expect, test } from 'vitest'
import { rows } from '~test/database'
import { database, transaction } from '@/database/connection'
import { flagOf } from '@/database/text'
import { ReplaceAnswers } from '@/reference/riskAssessment'
import { AddQueueItem } from '@/upload/queue'
import { GetRiskForm, judge, QueueRiskAnswers, type RiskQuestion } from './riskAssessment'

/**
 * The rule is a list of words: "must" makes the question mandatory, "yes" and "no" name the valid
 * answers. So "must yes" is a mandatory question that only a yes satisfies.
 */
const question = (id: number, rule: string, answer: boolean | null, followUps: RiskQuestion[] = []): RiskQuestion => ({
  id,
  text: '',
  isMandatory: rule.includes('must'),
  isYesValid: rule.includes('yes'),
  isNoValid: rule.includes('no'),
  answer,
  followUps,
})
const passes = (questions: RiskQuestion[]) => judge({ questions, hazards: [], present: new Map() }).isPassed

const answers = [true, false, null]

test.each([
  // Whether a yes, a no and no answer pass: for a question, and for one that follows another.
  ['must yes', [true, false, false], [true, false, false]],
  ['must no', [false, true, false], [false, true, false]],
  ['must yes no', [true, true, true], [true, true, false]],
  ['must', [true, true, true], [true, false, false]],
  ['yes', [true, true, true], [true, true, true]],
])('a question that has the rule "%s"', (rule, asked, following) => {
  expect(answers.map(answer => passes([question(1, rule, answer)]))).toEqual(asked)
  // The outer question accepts both answers and has a yes, so it passes by itself and its
  // follow-up counts. The result therefore depends on the follow-up alone.
  expect(answers.map(answer => passes([question(1, 'must yes no', true, [question(2, rule, answer)])]))).toEqual(
    following,
  )
})

test('follow-ups count only after a yes to a question that takes both answers', () => {
  // This follow-up fails wherever it counts, so a pass below proves that it was skipped.
  const refused = [question(2, 'must yes', false)]
  const asked = (rule: string, answer: boolean | null) => {
    const { isPassed, answers } = judge({
      questions: [question(1, rule, answer, refused)],
      hazards: [],
      present: new Map(),
    })
    // The verdict and the ids of the recorded answers go into one array: [false, 1, 2] means
    // refused, with the follow-up recorded too.
    return [isPassed, ...answers.map(({ questionId }) => questionId)]
  }
  expect(asked('must yes no', true)).toEqual([false, 1, 2])
  expect(asked('must yes no', false)).toEqual([true, 1])
  expect(asked('must yes no', null)).toEqual([true, 1])
  // Here yes was the only valid answer, and below the question is not mandatory. In both cases the
  // follow-up is neither judged nor recorded, in spite of the yes.
  expect(asked('must yes', true)).toEqual([true, 1])
  expect(asked('yes no', true)).toEqual([true, 1])
})

test.each([
  ['Cones', true, true],
  [' ', true, true],
  ['', true, false],
  ['Cones', false, false],
  ['Cones', null, false],
])('a hazard with the action "%s" and the risk reduced: %s', (action, isReduced, isPassed) => {
  // Only the empty text counts as no action, so a single space passes. A null for the reduced risk
  // blocks the work just as a no does.
  expect(judge({ questions: [], hazards: [], present: new Map([[1, { action, isReduced }]]) }).isPassed).toBe(isPassed)
})

beforeEach(async () => {
  // Each entry holds id, parent, type and text. Type 1 is a question and type 2 a hazard; question
  // 2 follows question 1, the only one that also accepts a no.
  const asked = [
    [1, null, 1, 'Is it the driver%27s?'],
    [2, 1, 1, 'Is he here?'],
    [3, null, 1, 'Safe?'],
    [4, null, 2, 'Traffic'],
    [5, null, 2, 'Ice'],
  ].map(
    ([id, parent, type, text]) =>
      ({
        questionId: id,
        parentQuestionId: parent,
        type,
        questionContent: text,
        isMandatory: 'true',
        isYesValid: 'true',
        isNoValid: flagOf(id === 1),
      }) as never,
  )
  await database.insertInto('cache_riskassessmentquestions').values(asked).execute()
  // Every question is tied to job type 1 alone, which is why type 2 has no form.
  await rows(
    'insert into cache_riskassessmentquestionjobtypes (questionId, jobType) select questionId, 1 from cache_riskassessmentquestions',
  )
})

const stored = () =>
  rows(
    'select questionId, isYesSelected, riskReductionAction, isRiskReduced from cache_riskassessmentanswers where jobId = ? order by answerId',
    '7',
  )

test('a job has its answers back at the next attempt, and keeps only those of the last', async () => {
  expect(await GetRiskForm(2)).toBeNull()
  const form = (await GetRiskForm(1, '7'))!
  expect(form.questions.map(({ text, followUps }) => [text, followUps.length])).toEqual([
    ["Is it the driver's?", 1],
    ['Safe?', 0],
  ])
  form.questions[0]!.answer = true
  form.questions[0]!.followUps[0]!.answer = false
  // Hazard 5 is ticked before hazard 4, and the stored rows must keep that order rather than the
  // order of the ids.
  form.present.set(5, { action: `Driver's grit`, isReduced: true }).set(4, { action: '', isReduced: null })
  await ReplaceAnswers('7', judge(form).answers)
  expect(await stored()).toEqual([
    [1, 'true', null, null],
    [2, 'false', null, null],
    [3, null, null, null],
    [5, null, 'Driver%27s grit', 'true'],
    [4, null, '', null],
  ])
  const again = (await GetRiskForm(1, '7'))!
  expect(again).toEqual(form)
  // The order of ticking is compared by itself, through the keys of the map.
  expect([...again.present.keys()]).toEqual([5, 4])
  again.present.delete(4)
  // A no to question 1 hides its follow-up, so the row of question 2 must vanish along with that
  // of hazard 4.
  again.questions[0]!.answer = false
  await ReplaceAnswers('7', judge(again).answers)
  expect(await stored()).toEqual([
    [1, 'false', null, null],
    [3, null, null, null],
    [5, null, 'Driver%27s grit', 'true'],
  ])
})

test('answers that can not be read are given anew; without the questions no work starts', async () => {
  await rows('drop table cache_riskassessmentanswers')
  expect((await GetRiskForm(1, '7'))!.questions).toHaveLength(2)
  // This failure must reach the caller: a null would mean that the job type needs no form, and
  // work could start unasked.
  await rows('drop table cache_riskassessmentquestions')
  await expect(GetRiskForm(1, '7')).rejects.toThrow()
})

test('the answers and their item belong to the start of the job: all of it or nothing', async () => {
  // Nothing is answered or ticked, so the answers are those of questions 1 and 3, both null. That
  // gives the two rows expected at the end.
  const { answers } = judge((await GetRiskForm(1))!)
  const queued = () => rows('select type, jobid, itemid from uploadqueue')
  const start = (jobId: string, given = answers) =>
    transaction(async tx => {
      await AddQueueItem({ type: 'PendingNewJob', jobId, itemId: 1 }, tx)
      await QueueRiskAnswers(jobId, given, tx)
    })
  // The trigger refuses only the last write, when the job's item and the answers are already
  // written. Empty tables afterwards show that both were rolled back.
  await rows(
    `create trigger full before insert on uploadqueue when new.type = 'riskAssessmentAnswers' begin select raise(abort, 'full'); end`,
  )
  await expect(start('7')).rejects.toThrow()
  expect([await stored(), await queued()]).toEqual([[], []])
  await rows('drop trigger full')
  await start('7')
  // Without answers nothing is stored, and no item for them is queued.
  await start('8', [])
  expect(await stored()).toHaveLength(2)
  expect(await queued()).toEqual([
    ['PendingNewJob', '7', 1],
    ['riskAssessmentAnswers', '7', 0],
    ['PendingNewJob', '8', 1],
  ])
})
