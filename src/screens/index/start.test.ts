/*
 * Tries the app's start on prepared databases and builds. AppStartup runs repeatedly on the same
 * database, since it has to create, repair, upgrade and clean it without losing what is stored.
 * describeApp changes the shared `build` and `console` objects, so its test restores both before
 * it asserts.
 */
import { expect, test, vi } from 'vitest'
import { rows, useMemory } from '~test/database'
import { build } from '@/device/build'
import { device } from '@/device/stores'
import { UpdateTabletSetting } from '@/database/settings'
import { AppStartup, describeApp, enableCrashReports } from './start'

const version = () => rows(`select value from tabletdetails where id = 'databaseversion'`)

test('the database is created, completed or upgraded, then cleared of what has passed its time', async () => {
  useMemory()
  await AppStartup()
  expect(await version()).toEqual([[build.CURRENT_VERSION]])

  await UpdateTabletSetting('language', 'german')
  // Removes the version together with its table. The start has to recreate the table and leave the
  // language setting alone.
  await rows('drop table tabletdetails')
  await AppStartup()
  expect(await version()).toEqual([[build.CURRENT_VERSION]])
  expect(await rows(`select value from settings where id = 'language'`)).toEqual([['german']])

  await rows(`update tabletdetails set value = '9.0.0.0' where id = 'databaseversion'`)
  // The sentdate of 1 is far in the past, so the clean-up after the upgrade has to delete this
  // job.
  await rows(`insert into jobs (id, status, sentdate) values ('old', 12, 1)`)
  await AppStartup()
  expect(await version()).toEqual([[build.CURRENT_VERSION]])
  expect(await rows('select id from jobs')).toEqual([])
})

test('a column that came without a new version is added to an existing database, and its rows stay', async () => {
  // Imitates a database made before the column existed, though its version is already current.
  await rows('alter table photos drop column workitemid')
  await rows(`insert into photos (jobid) values ('7')`)
  await AppStartup()
  expect(await rows('select jobid, workitemid from photos')).toEqual([['7', null]])
  await AppStartup()
  // Still one entry after two starts: the second found nothing to add.
  expect(await rows(`select count(*) from log where location = 'UpdateDatabase'`)).toEqual([[1]])
})

test('a clean-up that fails does not stop the start', async () => {
  await rows(
    `insert into jobs (id, status, sentdate, lastmodifieddate) values ('sent', 12, 1, 1), ('rejected', 6, 1, 1)`,
  )
  await rows(`create trigger refuse before delete on jobs begin select raise(abort, 'no'); end`)
  await AppStartup()
  // Both clean-ups are logged, so the failure of the first does not keep the second from running.
  expect(await rows(`select location from log where iserror = 'true'`)).toEqual([
    ['DeleteCompletedJobs_ByDateCompleted'],
    ['DeleteRejectedJobs_ByDate'],
  ])
})

// DEV_VERSION takes precedence over QA_VERSION for the server, while QAVersion stays 'true'.
test.each([
  [{}, 'https://live.test/api', 'false'],
  [{ QA_VERSION: true }, 'https://qa.test/api', 'true'],
  [{ QA_VERSION: true, DEV_VERSION: true }, 'https://dev.test/api', 'true'],
])('the build %j talks to %s', (flags, server, qa) => {
  vi.stubGlobal('screen', { width: 1024, height: 600 })
  const before = { ...build }
  const servers = { live: 'https://live.test/api', qa: 'https://qa.test/api', development: 'https://dev.test/api' }
  // Kept because describeApp may replace these methods.
  const { log, info, debug } = console
  Object.assign(build, flags, { servers })
  describeApp()
  Object.assign(build, before)
  // Has to be read before the next line puts the console back.
  const silent = console.log !== log
  Object.assign(console, { log, info, debug })
  expect([device.get('connectionstring'), device.get('QAVersion'), device.get('displayMode')]).toEqual([
    server,
    qa,
    'tablet',
  ])
  expect(silent).toBe(qa === 'false')
})

test('without crash reports the start goes on, without the van lines', async () => {
  device.set('employeeRef', 'E7')
  device.set('currentVehicleReg', '')
  expect(await enableCrashReports(async () => {})).toEqual(['WMS Employee Ref: E7'])
  expect(await enableCrashReports(() => Promise.reject(new Error('refused')))).toEqual([])
  // The refusal is logged as information, not as an error. %22 is the encoded quotation mark
  // around the message.
  expect(await rows('select iserror, location, details, errorcode from log')).toEqual([
    ['false', 'OnDeviceReady', '%22refused%22', 0],
  ])
})
