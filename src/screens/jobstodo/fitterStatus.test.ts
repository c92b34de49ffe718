/*
 * Takes a fitter through the reports he makes before starting a job, against a simulated back
 * office and the device's tables. The tests send reports and photos, then compare the stage that
 * is read back with the rows that were stored. They also cover the order in which faults of an
 * estimate are told, and what remains when a download or a database write fails.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { storeJob } from '@/jobs/saveLocally'
import type { ServerJobRecord } from '@/server/jobs'
import * as status from './fitterStatus'

const jobId = '50001'
const withPhotos = { AdditionalPhotosEnabled: true }
const stage = async (settings = {}) => (await status.readFitterStatus(jobId, settings)).stage
/**
 * The site comments contain ". " themselves, so reading them back proves that only the first one
 * separates. "Dry. Dock 4. Ask" splits after "Dry" and keeps "Dock 4." whole.
 */
const estimate = {
  time: '2026-12-23T15:00',
  comments: "can't",
  siteCondition: 'Dry',
  siteComments: 'Dock 4. Ask "Lee"',
}

beforeEach(() => useBackOffice())
afterEach(() => void vi.useRealTimers())

test('the fitter is led from step to step, and finds each again', async () => {
  await rows(`insert into jobs (id) values (?)`, jobId)
  expect(await stage()).toBe('AwaitingEta')
  await status.SendFirstEta(jobId, '2026-12-23T09:30')
  expect(await stage()).toBe('Travelling')
  await status.SendChangedEta(jobId, '2026-12-23T10:15', 4, '')
  await status.SendStatus_ArrivedOnSite(jobId, "At O'Hara's")
  // The same reports give two stages, since only the sign-in photo depends on the setting.
  expect([await stage(), await stage(withPhotos)]).toEqual(['AwaitingExclusionZonePhoto', 'AwaitingSignInPhoto'])
  await status.storeStatusPhoto(jobId, 'signIn', 'a')
  expect(await stage(withPhotos)).toBe('AwaitingExclusionZonePhoto')
  await status.storeStatusPhoto(jobId, 'exclusionZone', 'b')
  expect(await stage()).toBe('AwaitingPpePhoto')
  // The second image replaces the first: 'd' is read back below, and the table has a single row of
  // type ppe.
  for (const image of ['c', 'd']) await status.storeStatusPhoto(jobId, 'ppe', image)
  expect(await stage()).toBe('AwaitingCompletionEstimate')
  await status.SendStatus_EstimatedCompletion(jobId, estimate)
  // The later arrival time wins over 09:30, and the missing vehicleBefore does not hold back
  // 'ReadyToStart'.
  expect(await status.readFitterStatus(jobId, withPhotos)).toEqual({
    stage: 'ReadyToStart',
    eta: '2026-12-23T10:15',
    arrivalComment: "At O'Hara's",
    estimate,
    photos: { signIn: 'a', exclusionZone: 'b', ppe: 'd', vehicleBefore: null },
  })
  expect(await rows('select type, comment from photos')).toEqual([
    ['SignIn', 'Arrived on Site'],
    ['ExclusionZone', 'Exclusion Zone'],
    ['ppe', 'PPE'],
  ])
  expect(await rows('select sitecondition from jobs')).toEqual([['Dry. Dock 4. Ask %22Lee%22']])
  // A first estimate of arrival has no comments and is stored with the text 'null', whereas empty
  // comments stay empty.
  expect(await rows('select statusId, comments, reasonId from cache_statusupdates')).toEqual([
    [23, 'null', null],
    [23, '', 4],
    [24, 'At O%27Hara%27s', null],
    [25, 'can%27t', null],
  ])
})

// The clock stands at 09:30:20, so 09:30 means 09:30:00 and has passed, while 09:31 is still to
// come. At 09:29 without a site condition, the condition is told before the time.
test.each([
  ['', 'Dry', 'invalid'],
  ['', '', 'invalid'],
  ['2026-12-23T09:29', '', 'siteCondition'],
  ['2026-12-23T09:30', 'Dry', 'earlier'],
  ['2026-12-23T09:31', 'Dry', null],
])('at half past nine an estimate of %j with site %j: %s', (time, siteCondition, fault) => {
  vi.useFakeTimers({ now: new Date(2026, 11, 23, 9, 30, 20), toFake: ['Date'] })
  expect(status.faultOfEstimate({ ...estimate, time, siteCondition })).toBe(fault)
})

// The columns are the path that fails, what the sender is told, and how many jobs are stored. An
// empty path lets everything succeed.
test.each([
  ['', null, 1],
  ['/KorvelAPI/GetVehicleDetails', 'noVehicle', 0],
  ['/TabletAPI/GetJobDetails_ForJobId', null, 0],
  ['/KorvelFleetAPI/LoadFleetDetails', null, 0],
])(
  'an estimate for a job that is not here is told all the same, and the site condition waits for the job; %j fails',
  async (path, told, held) => {
    if (path) await control('answers', { path, status: 500 })
    expect(await status.SendStatus_EstimatedCompletion(jobId, estimate)).toBe(told)
    expect(await rows('select id from jobs')).toHaveLength(held)
    expect(await rows('select type from uploadqueue')).toEqual([['fitterStatus']])
    expect((await status.readFitterStatus(jobId, {})).estimate).toEqual(estimate)
    // The job arrives only now in the failing cases, and has to pick up the condition from the
    // report stored earlier.
    await storeJob({ jobId: Number(jobId), jobTypeId: 1 } as ServerJobRecord)
    expect(await rows('select sitecondition from jobs')).toEqual([['Dry. Dock 4. Ask %22Lee%22']])
  },
)

test('an estimate without its site condition is none', async () => {
  await rows(`insert into jobs (id) values (?)`, jobId)
  // The trigger makes the update of the site condition fail after the report has been written, so
  // the empty table below shows that both share one transaction.
  await rows(`create trigger refuse before update on jobs begin select raise(abort, 'no'); end`)
  await expect(status.SendStatus_EstimatedCompletion(jobId, estimate)).rejects.toThrow()
  expect(await rows('select id from cache_statusupdates')).toEqual([])
})
