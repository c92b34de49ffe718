import { beforeEach, expect, test, vi } from 'vitest'
import { changeTime, changeTotal, compareTimes, leaveField, markEmpty, needsConfirmation, openSignOff, override, timesOf } from './signOff'

const at = (hours: number, minutes = 0) => new Date(2026, 11, 23, hours, minutes).getTime()
const moment = (time: string) => `2026-12-23T${time}`
const both = ['starttime', 'completedtime']

beforeEach(() => {
  vi.useFakeTimers({ now: at(9, 53) + 20_000, toFake: ['Date'] })
  return () => void vi.useRealTimers()
})

const open = (started = at(9, 5), completed: number | null = null, total: number | null = null) =>
  openSignOff({ starteddate: started, completeddate: completed, totalminutesworked: total })

test.each([
  ['for the first time', open, '48', moment('09:53')],
  ['again: the stored total holds', () => open(at(9), at(10), 12), '12', moment('10:00')],
  ['without a start', () => open(0), '', moment('09:53')],
])('opened %s', (_, opened, total, completed) => {
  expect(opened()).toMatchObject({ totalminutesworked: total, completedtime: completed })
})

test('the total follows the times until the fitter enters it himself', () => {
  const signOff = open()
  changeTime(signOff, 'starttime', moment('06:53'))
  expect([signOff.totalminutesworked, needsConfirmation(signOff)]).toEqual(['180', true])
  override(signOff, true)
  changeTotal(signOff, '179')
  changeTime(signOff, 'starttime', moment('07:53'))
  expect([signOff.totalminutesworked, needsConfirmation(signOff)]).toEqual(['179', false])
  override(signOff, false)
  expect(timesOf(signOff)).toEqual({ starteddate: at(7, 53), completeddate: at(9, 53), totalminutesworked: 120 })
})

test('work that ends before it begins stays marked until a time changes', () => {
  const signOff = open()
  changeTime(signOff, 'starttime', moment('10:00'))
  expect([signOff.totalminutesworked, [...signOff.marks]]).toEqual(['0', both])
  leaveField(signOff, 'starttime', signOff.starttime)
  expect([...signOff.marks]).toEqual(both)
  changeTime(signOff, 'completedtime', moment('10:30'))
  expect([signOff.totalminutesworked, signOff.isReversed, signOff.marks.size]).toEqual(['30', false, 0])

  const stored = open(at(10), at(9), 30)
  expect([compareTimes(stored), stored.totalminutesworked, [...stored.marks]]).toEqual([false, '30', both])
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
  expect(markEmpty(signOff, { location: '', starttime: signOff.starttime })).toBe(false)
  leaveField(signOff, 'location', '')
  expect([...signOff.marks]).toEqual(['location'])
  leaveField(signOff, 'location', ' ')
  expect(signOff.marks.size).toBe(0)
})
