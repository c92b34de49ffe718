import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { asked, control, hold, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { localDateTimeText } from '@/device/clock'
import { prompts } from '@/device/prompts'
import { device } from '@/device/stores'
import { UpdateCache_UpdateVehicleCheckQuestions } from '@/reference/vehicleCheck'
import {
  CheckEndOfDayCompletion,
  CheckUnsentAnswers,
  PopulateVehicleCheckList,
  ShowEndOfDayQuestions,
  type Asks,
} from './day'
import { answerOf } from './list'

const path = '/TabletAPI/CreateKorvelAnswer'
const yesNo = { QuestionText: '', QuestionOrder: 1, QuestionType: 2, RequiresImage: false }
let shown: string[]
let confirmed: boolean[]

/**
 * Records a list as its name and day, such as 'end 22 late', and a prompt by its first ten
 * characters. The replies to prompts are taken from confirmed in order, so a test must supply as
 * many as it expects prompts.
 */
const asks: Asks = {
  async fill({ list, date, isLate, entries }) {
    shown.push(`${list} ${date.getDate()}${isLate ? ' late' : ''}`)
    return entries.map(entry => answerOf({ ...entry, chosen: true }, list, new Date()))
  },
  confirm: async text => {
    shown.push(text.slice(0, 10))
    return confirmed.shift()!
  },
}

beforeEach(async () => {
  useBackOffice()
  shown = []
  confirmed = []
  device.set('show_vehiclecheck_start', 'true')
  device.set('show_vehiclecheck_end', 'true')
  device.set('vehicleCheckStart', 'true')
  at(21, 7)
  await UpdateCache_UpdateVehicleCheckQuestions([
    { ...yesNo, KorvelQuestionId: 1, Question_IsStart: true, Question_IsEnd: false },
    { ...yesNo, KorvelQuestionId: 2, Question_IsStart: false, Question_IsEnd: true },
  ])
})
afterEach(() => vi.useRealTimers())

/**
 * Fakes the date alone, so that timers and vi.waitFor go on running in real time.
 */
const at = (day: number, hour: number) => vi.useFakeTimers({ now: new Date(2026, 11, day, hour), toFake: ['Date'] })

/**
 * Runs the three steps in the order that VehicleCheck asks for. The sign-in date is written last,
 * as a page that ends earlier never gets that far; a value other than 'opened' plays that case.
 * Emptying shown makes the result cover this opening alone.
 */
async function open(until = 'opened') {
  await CheckEndOfDayCompletion(asks)
  await CheckUnsentAnswers(asks)
  await PopulateVehicleCheckList(asks)
  if (until === 'opened') device.set('signInDate', localDateTimeText())
  return shown.splice(0)
}
async function signOut() {
  await ShowEndOfDayQuestions(asks)
  return shown.splice(0)
}
const sent = async () =>
  (await asked())
    .filter(request => request.path === path)
    .map(({ body }) => (body as { answers: { QuestionId: number }[] }).answers.map(({ QuestionId }) => QuestionId))
/**
 * Answers leave the table once the server has them, so an empty table means that nothing is still
 * on its way.
 */
const allSent = () => vi.waitFor(async () => expect(await rows('select id from cache_vehiclecheckanswers')).toEqual([]))

// The 22nd is never signed out, so the opening on the 24th first asks its end list, marked late,
// and then the new start list. That gives the questions 1, 2, 1, 2, 1 in the order sent.
test('two days: each list is asked once, and the day that was not closed is closed first', async () => {
  expect(await open()).toEqual(['start 21'])
  await allSent()
  expect(await open()).toEqual([])
  at(21, 17)
  expect(await signOut()).toEqual(['end 21'])
  expect([await signOut(), await open()]).toEqual([[], []])
  at(22, 7)
  expect(await open()).toEqual(['start 22'])
  await allSent()
  at(24, 7)
  expect(await open()).toEqual(['end 22 late', 'start 24'])
  await allSent()
  expect((await sent()).flat()).toEqual([1, 2, 1, 2, 1])
})

test('a page that ends before the home screen opens has nothing asked twice', async () => {
  await open()
  await signOut()
  at(22, 7)
  const fill = vi.spyOn(asks, 'fill').mockRejectedValueOnce(new Error('The page ends'))
  await open('ended')
  fill.mockRestore()
  expect(await open('ended')).toEqual(['start 22'])
  expect(await open()).toEqual([])
})

// The trigger makes the insert fail. One prompt appears, no request goes out and the flag keeps
// its value, so the same list comes again once storing works.
test.each([
  ['start', () => open(), ['start 21'], 'vehicleCheckStart', 'true'],
  ['end', signOut, ['end 21'], 'endQuestionsAnswered', 'false'],
] as const)('a list that can not be stored is told, not sent, and due again: %s', async (_, ask, asksFor, key, due) => {
  if (key === 'endQuestionsAnswered') await open()
  await allSent()
  // Clears away the requests made so far, so that the check below sees only what follows the
  // failure.
  await sent()
  await rows(`create trigger refuse before insert on cache_vehiclecheckanswers begin select raise(abort, 'no'); end`)
  expect(await ask()).toEqual(asksFor)
  expect(prompts).toHaveLength(1)
  expect([await sent(), device.get(key)]).toEqual([[], due])
  await rows('drop trigger refuse')
  expect(await ask()).toEqual(asksFor)
})

// Two refusals in a row lead back to the first prompt; refusing and then confirming the second
// leaves the answers waiting. They come up again at the next opening, where consent sends them in
// a single request.
test('without a connection the answers wait, and the fitter decides when they go', async () => {
  await control('answers', { path: '/TabletAPI/SignalHeartbeat', status: 0 })
  await open()
  await vi.waitFor(async () => expect(await asked()).toHaveLength(1))
  confirmed = [false, false, false, true]
  await vi.waitFor(async () => expect(await open()).toEqual(['Unsent veh', 'All unsent', 'Unsent veh', 'All unsent']))
  await control('answers', { path: '/TabletAPI/SignalHeartbeat' })
  confirmed = [true]
  expect(await open()).toEqual(['Unsent veh'])
  expect(await open()).toEqual([])
  await allSent()
  expect(await sent()).toEqual([[1]])
})

// The first answer is still under way when the sign-out sends the second. Had it been picked up
// again, the second request would hold both 1 and 2.
test('what is being sent is not sent again', async () => {
  await control('answers', { path, delay: 100, times: 1 })
  await open()
  expect(await signOut()).toEqual(['end 21'])
  expect(await sent()).toEqual([[1], [2]])
})

// After 9 seconds the sign-out still waits, after 10 it goes on. Answer 2 remains stored at that
// point and leaves the table when the held request is finally answered.
test('a sign-out waits 10 seconds for the answers to arrive, and does not keep them from it', async () => {
  await open()
  await allSent()
  const server = await hold(path)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  let isDone = false
  const done = signOut().then(() => (isDone = true))
  await server.isAsked()
  await vi.advanceTimersByTimeAsync(9000)
  expect(isDone).toBe(false)
  await vi.advanceTimersByTimeAsync(1000)
  await done
  vi.useRealTimers()
  expect(await rows('select questionId from cache_vehiclecheckanswers')).toEqual([[2]])
  await server.answer()
  await allSent()
})

// The end list is still switched on here, yet without the start list the sign-out asks nothing
// either.
test('a company without a list is not asked it', async () => {
  device.set('show_vehiclecheck_start', 'false')
  expect([await open(), await signOut()]).toEqual([[], []])
})
