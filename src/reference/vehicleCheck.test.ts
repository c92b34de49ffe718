/*
 * Follows vehicle check answers from the form through the local table to a simulated back office.
 * Each test starts with fitter 17 signed in, stores answers through the module, and then looks at
 * the raw rows or at the requests that were made. Together the tests pin down when a row may
 * disappear: when the server has accepted it, or when a completed list replaces what the same
 * fitter had begun.
 */
import { beforeEach, expect, test } from 'vitest'
import { answers, asked, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { device } from '@/device/stores'
import {
  CacheVehicleChecklistAnswers,
  GetBegunAnswers,
  GetEndOfDayVehicleCheckQuestions,
  GetPendingAnswers,
  GetStartOfDayVehicleCheckQuestions,
  KeepBegunAnswer,
  SendVehicleCheckAnswers,
  UpdateCache_UpdateVehicleCheckQuestions,
  type VehicleCheckAnswer,
} from './vehicleCheck'

beforeEach(() => {
  useBackOffice()
  // The user id is part of each stored answer and of the filter on reading, so it has to be set
  // before a test stores anything.
  device.set('userid', '17')
})

const path = '/TabletAPI/CreateKorvelAnswer'
const noon = new Date('2026-12-23T12:00:00.000Z')

/**
 * Builds a ticked start-of-day answer that is ready to send. The given fields come last and so
 * override these defaults.
 */
const answer = (questionId: number, given: Partial<VehicleCheckAnswer> = {}): VehicleCheckAnswer => ({
  questionId,
  questionType: 2,
  answerIsChecked: true,
  answerIsMileage: false,
  mileage: null,
  answerText: '',
  comment: '',
  answerDate: noon,
  answerImage: null,
  answerPending: true,
  isStartOfDayAnswer: true,
  isEndOfDayAnswer: false,
  ...given,
})

/**
 * Begun answers have negative ids, so this order lists them before the pending ones.
 */
const stored = () => rows('select questionId, answerPending from cache_vehiclecheckanswers order by id')

test('a question of both lists is in both, as the server wrote it', async () => {
  const question = {
    KorvelQuestionId: 4,
    QuestionText: `The van's "kit"?`,
    Question_IsStart: true,
    Question_IsEnd: true,
    QuestionOrder: 1,
    QuestionType: 0,
  }
  // The question lacks RequiresImage, hence the cast. The missing flag must end up as 'false' in
  // the row.
  await UpdateCache_UpdateVehicleCheckQuestions([question as never])
  const row = {
    id: 4,
    questionText: `The van's "kit"?`,
    isStart: 'true',
    isEnd: 'true',
    questionType: 0,
    questionOrder: 1,
    isImageMandatory: 'false',
  }
  // The quotes come back unchanged: question texts are stored without the encoding that answers
  // get.
  expect([await GetStartOfDayVehicleCheckQuestions(), await GetEndOfDayVehicleCheckQuestions()]).toEqual([[row], [row]])
})

test('the server gets each kind of answer in its own field', async () => {
  await CacheVehicleChecklistAnswers([
    answer(1, { answerIsChecked: false, comment: `It's "out"`, answerImage: 'QUJD' }),
    answer(2, { questionType: 3, answerIsChecked: null, answerIsMileage: true, mileage: 184302, answerText: null }),
    answer(3, { questionType: 1, answerIsChecked: null, answerText: '12' }),
  ])
  // The pending rows are sent as they are stored, which is why the comment reaches the server with
  // %27 and %22 in it.
  await SendVehicleCheckAnswers(await GetPendingAnswers())
  const common = {
    Answer_Bool: null,
    Answer_Text: '',
    Answer_Number: null,
    Comment: '',
    AnswerDate: noon.toISOString(),
    Answer_Image: null,
  }
  // An unticked box must arrive as false and a question without a box as null, though both are
  // kept as text in the table.
  expect(await asked()).toMatchObject([
    {
      path,
      body: {
        answers: [
          { ...common, id: 1, QuestionId: 1, Answer_Bool: false, Comment: 'It%27s %22out%22', Answer_Image: 'QUJD' },
          { ...common, id: 2, QuestionId: 2, Answer_Number: 184302 },
          { ...common, id: 3, QuestionId: 3, Answer_Text: '12' },
        ],
      },
    },
  ])
})

test('an answer is deleted once the server has it, and no other', async () => {
  await CacheVehicleChecklistAnswers([answer(1), answer(2)])
  // The list is read before answer 3 is stored, so answer 3 is not among those sent below.
  const read = await GetPendingAnswers()
  await CacheVehicleChecklistAnswers([answer(3)])
  // Four replies for the four rounds of the loop. Only the last one, true, counts as accepted.
  await answers(path, false, 'busy', null, true)
  // The first three replies leave all 3 rows. The fourth removes answers 1 and 2, and answer 3
  // stays since it was not in the list.
  for (const left of [3, 3, 3, 1]) {
    await SendVehicleCheckAnswers(read)
    expect(await stored()).toHaveLength(left)
  }
  // A failing call must neither throw here nor delete the row.
  await control('answers', { path, status: 500 })
  await SendVehicleCheckAnswers(await GetPendingAnswers())
  expect(await stored()).toEqual([[3, 'true']])
  // A reply of 204, which has no body, counts as accepted.
  await control('answers', { path, status: 204 })
  await SendVehicleCheckAnswers(await GetPendingAnswers())
  expect(await stored()).toEqual([])
})

test('another fitter is neither asked about the answers, nor sends them; he clears nothing away', async () => {
  await CacheVehicleChecklistAnswers([answer(1)])
  await KeepBegunAnswer(answer(2))
  device.set('userid', '18')
  expect(await GetPendingAnswers()).toEqual([])
  // Fitter 18 completes a list. This clears begun answers, but must not touch the one that fitter
  // 17 has begun.
  await CacheVehicleChecklistAnswers([answer(2)])
  expect(await stored()).toEqual([
    [2, 'false'],
    [1, 'true'],
    [2, 'true'],
  ])
  device.set('userid', '17')
  expect(await GetPendingAnswers()).toMatchObject([{ QuestionId: 1 }])
})

test('all answers of a list are stored, or none', async () => {
  await KeepBegunAnswer(answer(1))
  // The trigger makes the second insert fail, after the begun answer has been deleted and answer 1
  // inserted.
  await rows(
    `create trigger fault before insert on cache_vehiclecheckanswers when new.questionId = 2 begin select raise(abort, 'fault'); end`,
  )
  await expect(CacheVehicleChecklistAnswers([answer(1), answer(2), answer(3)])).rejects.toThrow('question id: 2')
  // The deletion is undone together with the insert, so the fitter keeps what he had begun.
  expect(await stored()).toEqual([[1, 'false']])
})

test('what is begun is kept for the fitter and the day, and is not sent', async () => {
  await KeepBegunAnswer(answer(1, { comment: `It's` }))
  // The same question again: this overwrites the first row instead of adding a second.
  await KeepBegunAnswer(answer(1, { comment: `It's out` }))
  await KeepBegunAnswer(answer(2, { isStartOfDayAnswer: false, isEndOfDayAnswer: true }))
  expect(await GetPendingAnswers()).toEqual([])
  const begun = async (since = noon) =>
    (await GetBegunAnswers('isStartOfDayAnswer', since)).map(({ questionId, comment }) => [questionId, comment])
  expect(await begun()).toEqual([[1, `It's out`]])
  // The date limit is inclusive: noon finds the answer, and one millisecond later does not.
  expect(await begun(new Date(noon.getTime() + 1))).toEqual([])
  device.set('userid', '18')
  expect(await begun()).toEqual([])
  device.set('userid', '17')
  // Completing a list clears everything this fitter had begun, including the end-of-day answer to
  // question 2.
  await CacheVehicleChecklistAnswers([answer(1)])
  expect(await stored()).toEqual([[1, 'true']])
})
