/*
 * Checks where a page goes on after a reload: on the screen that was open, on a nearer one, or
 * nowhere, so that a sign-in is due. The setup gives a signed-in fitter, complete data and an open
 * job with its vehicle; each case of the table then changes one thing and names the screen that
 * follows.
 */
import { beforeEach, expect, test } from 'vitest'
import { rows } from '~test/database'
import { sampleToken } from '../../../backoffice/sample/users.ts'
import { rememberOpenScreen, screenBeforeReload, openPage } from '@/device/page'
import { endSession } from '@/device/signedIn'
import { device, session } from '@/device/stores'
import { comeBack } from './comeBack'
import { userIdOf } from './afterLogin'

beforeEach(async () => {
  session.set('sessiontoken', sampleToken)
  device.set('userid', String(userIdOf(sampleToken)))
  await rows(`update tabletdetails set value = 'true' where id = 'initialdatacachecomplete'`)
  // 'T_1' has no status yet and counts as open, while status 11 counts as ended.
  await rows(`insert into jobs (id, status) values ('T_1', null), ('50001', 11)`)
  session.set('currentjobid', 'T_1')
  session.set('vehicledata', '{}')
  openPage('wheelposition')
})

test('what is open belongs to one session, whatever screens the version of that had', () => {
  expect(screenBeforeReload()).toBe('wheelposition')
  // 'wheels' is no screen of this version, so home opens instead.
  session.set('openScreen', 'wheels')
  expect(screenBeforeReload()).toBe('home')
  rememberOpenScreen('index')
  expect(screenBeforeReload()).toBeNull()
  rememberOpenScreen('home')
  session.remove('sessiontoken')
  expect(screenBeforeReload()).toBeNull()
})

test.each([
  ['all is there', async () => {}, 'wheelposition'],
  ['the vehicle is not in the session', async () => session.remove('vehicledata'), 'job-main'],
  ['the job has ended', async () => session.set('currentjobid', '50001'), 'home'],
  ['the job is not on the device', async () => session.set('currentjobid', '50002'), 'home'],
  [
    'the fitter has signed out in another window',
    async () => {
      // The token is put back because comeBack must give null even though this window still holds
      // one.
      endSession()
      session.set('sessiontoken', sampleToken)
    },
    null,
  ],
  ['another fitter has signed in since', async () => device.set('userid', '2'), null],
  [
    'the data is gone',
    () => rows(`update tabletdetails set value = 'false' where id = 'initialdatacachecomplete'`),
    null,
  ],
])('%s', async (_, change, opens) => {
  await change()
  expect(await comeBack('wheelposition')).toBe(opens)
})
