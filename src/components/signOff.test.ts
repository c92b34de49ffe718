/*
 * Checks the rules of the sign-off form by calling its functions directly, without a component.
 * Each test opens a form through `open`, works on that one mutable object, and reads totals, flags
 * or marks back from it. The clock is fixed, because opening without a stored end, comparing with
 * now and storing all read it.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import {
  changeTime,
  changeTotal,
  checkTimes,
  leaveField,
  markEmpty,
  needsConfirmation,
  openSignOff,
  override,
  storedSignOff,
} from './signOff'

/**
 * Month 11 is December, so `at` and `moment` name the same day, one as a timestamp and one as the
 * input's text. Both are local time, so the expected values do not depend on the machine's zone.
 */
const at = (hours: number, minutes = 0) => new Date(2026, 11, 23, hours, minutes).getTime()
const moment = (time: string) => `2026-12-23T${time}`
const both = ['starttime', 'completedtime']

beforeEach(() => {
  // The 20 seconds prove that now is cut to the minute: 09:05 to 09:53 gives 48, not 48.33.
  vi.useFakeTimers({ now: at(9, 53) + 20_000, toFake: ['Date'] })
  return () => void vi.useRealTimers()
})

const open = (started = at(9, 5), completed: number | null = null, total: number | null = null, isUntilNow = false) =>
  openSignOff(
    {
      starteddate: started,
      completeddate: completed,
      totalminutesworked: total,
      fittername: 'Sam',
      fittersignatureimage: null,
    },
    isUntilNow,
  )

// Without a start there is no difference to compute, so the total stays empty. A stored 12 wins
// over the 60 minutes between 09:00 and 10:00.
test.each([
  ['for the first time', open, '48', moment('09:53')],
  ['again: the stored total holds', () => open(at(9), at(10), 12), '12', moment('10:00')],
  ['without a start', () => open(0), '', moment('09:53')],
  ['with what the server has for no date', () => open(Date.parse('0001-01-01T00:00:00Z')), '', moment('09:53')],
])('opened %s', (_, opened, total, completed) => {
  expect(opened()).toMatchObject({ totalminutesworked: total, completedtime: completed })
})

test('the total follows the times until the fitter enters it himself', () => {
  const signOff = open()
  changeTime(signOff, 'starttime', moment('06:53'))
  // From 06:53 to 09:53 is exactly 180 minutes, the lowest total that needs confirmation.
  expect([signOff.totalminutesworked, needsConfirmation(signOff)]).toEqual(['180', true])
  override(signOff, true)
  changeTotal(signOff, '179')
  // The times now give 120, but the override keeps 179 until it is switched off below.
  changeTime(signOff, 'starttime', moment('07:53'))
  expect([signOff.totalminutesworked, needsConfirmation(signOff)]).toEqual(['179', false])
  override(signOff, false)
  expect(storedSignOff(signOff)).toMatchObject({
    starteddate: at(7, 53),
    completeddate: at(9, 53),
    totalminutesworked: 120,
  })
})

test('work that ends before it begins stays marked until a time changes', () => {
  const signOff = open()
  changeTime(signOff, 'starttime', moment('10:00'))
  expect([signOff.totalminutesworked, [...signOff.marks]]).toEqual(['0', both])
  // Leaving a filled field would take its mark off, but not while the times are reversed.
  leaveField(signOff, 'starttime', signOff.starttime)
  expect([...signOff.marks]).toEqual(both)
  changeTime(signOff, 'completedtime', moment('10:30'))
  expect([signOff.totalminutesworked, signOff.isReversed, signOff.marks.size]).toEqual(['30', false, 0])

  // Opening does not compare stored times, so the marks first appear in `checkTimes`, which leaves
  // the total of 30 alone.
  const stored = open(at(10), at(9), 30)
  expect([checkTimes(stored), stored.totalminutesworked, [...stored.marks]]).toEqual([false, '30', both])
})

test('no time of an audit is later than now, whichever changes, until now has come to it', () => {
  const signOff = open(at(9, 5), null, null, true)
  changeTime(signOff, 'completedtime', moment('10:05'))
  expect([signOff.totalminutesworked, signOff.future, [...signOff.marks]]).toEqual(['0', ['completedtime'], both])
  changeTime(signOff, 'starttime', moment('09:35'))
  leaveField(signOff, 'completedtime', signOff.completedtime)
  expect([checkTimes(signOff), signOff.totalminutesworked, signOff.future, [...signOff.marks]]).toEqual([
    false,
    '0',
    ['completedtime'],
    both,
  ])
  // At exactly 10:05 the end is no longer later than now. The `future` entry left by the last
  // check makes `checkTimes` compute again: 09:35 to 10:05 gives 30.
  vi.setSystemTime(at(10, 5))
  expect([checkTimes(signOff), signOff.totalminutesworked, signOff.future, signOff.marks.size]).toEqual([
    true,
    '30',
    [],
    0,
  ])

  const stored = open(at(9), at(11), 120, true)
  expect([checkTimes(stored), stored.totalminutesworked, stored.future]).toEqual([false, '120', ['completedtime']])
})

test('a negative total is marked until it is corrected', () => {
  const signOff = open()
  override(signOff, true)
  changeTotal(signOff, '-5')
  expect([...signOff.marks]).toEqual(['totalminutesworked'])
  changeTotal(signOff, '5')
  expect(signOff.marks.size).toBe(0)
})

test('an empty field is marked until the fitter leaves it filled', () => {
  const signOff = open()
  expect(markEmpty(signOff, { location: '' })).toBe(false)
  leaveField(signOff, 'location', '')
  expect([...signOff.marks]).toEqual(['location'])
  leaveField(signOff, 'location', ' ')
  expect(signOff.marks.size).toBe(0)
})
