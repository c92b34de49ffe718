/*
 * Takes one sign-off form through loading, changed times, the check for missing fields and saving,
 * without a page. The same form object is changed throughout, so each expectation builds on the
 * steps before it. The clock is fixed at 12:00, which decides what counts as the future.
 */
import { expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { changeTime, checkTimes } from '@/components/signOff'
import { FieldsEntered, LoadSignatureData, SaveSignatureData } from './signatures'

const at = (hour: number) => new Date(2026, 11, 23, hour).getTime()

test('an audit is signed for work that has been done, and by somebody', async () => {
  vi.useFakeTimers({ now: at(12), toFake: ['Date'] })
  await rows(`insert into jobs (id, starteddate, additionalEmailDestination) values ('7', ?, 'a@b')`, at(11))
  const form = (await LoadSignatureData('7', { EnableAdditionalEmailDestinations: true }))!
  expect(form).toMatchObject({ totalminutesworked: '60', additionalemail: 'a@b' })
  // The start changes, and the end is still to come.
  changeTime(form, 'completedtime', '2026-12-23T13:00')
  // Changing the start does not clear the end at 13:00, which is still an hour ahead. Only the end
  // is in the future, yet both fields are marked.
  changeTime(form, 'starttime', '2026-12-23T10:00')
  expect([form.future, checkTimes(form), [...form.marks]]).toEqual([
    ['completedtime'],
    false,
    ['starttime', 'completedtime'],
  ])
  changeTime(form, 'completedtime', '2026-12-23T11:30')
  expect([checkTimes(form), form.marks.size, FieldsEntered(form), form.lacksSignature]).toEqual([true, 0, false, true])
  // Everything is filled in, but the address has no at sign. Emptied, it passes, because the
  // address is optional, and it is stored as null.
  Object.assign(form, { fittersname: `Una O'Dell`, fitterssig: 'data:', additionalemail: 'a.b' })
  expect(FieldsEntered(form)).toBe(false)
  form.additionalemail = ''
  expect(FieldsEntered(form)).toBe(true)
  await SaveSignatureData('7', form)
  // From 10:00 to 11:30 is 90 minutes; 1,800,000 ms is the half hour after 11.
  expect(
    await rows(
      'select starteddate, completeddate, totalminutesworked, fittername, fittersignatureimage, signaturestimestamp, additionalEmailDestination, status from jobs',
    ),
  ).toEqual([[at(10), at(11) + 1_800_000, 90, 'Una O%27Dell', 'data:', at(12), null, null]])
  vi.useRealTimers()
  expect(await LoadSignatureData('8', {})).toBeNull()
})
