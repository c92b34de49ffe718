/*
 * Drives upload runs against a simulated back office, both directly through `UploadCachedData` and
 * through the timer of a screen. Where a test needs a certain outcome, it replaces the handler of
 * 'fitterStatus' items. The tests meet in shared state: the queue's rows, the turns that
 * `duringUpload` gives out, and the timer of the current screen. A change of screen calls
 * `awaitNextScreen`, then starts a timer if the screen has one, then calls
 * `stopUploadsWithoutTimer`.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { asked, control, hold, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { prompts } from '@/device/prompts'
import { device } from '@/device/stores'
import { UpdateTabletSetting } from '@/database/settings'
import { itemTypes } from './itemTypes'
import { keep, remove } from './outcome'
import { duringUpload, UploadCachedData } from './run'
import { AddJobToUploadQueue } from './snapshots'
import {
  CheckIfAutoUploadAllowed,
  PauseUploadTimer,
  ResumeUploadTimer,
  stopUploadsWithoutTimer,
  awaitNextScreen,
  StartBackgroundUploadTimer,
} from './timer'

beforeEach(() => {
  vi.restoreAllMocks()
  useBackOffice()
})

const calls = async () => (await asked()).map(({ path }) => path.split('/').at(-1))
const synced = async () => (await rows(`select value from tabletdetails where id = 'syncstatus_synced'`))[0]?.[0]
const queueStatus = () =>
  rows(`insert into uploadqueue (type, jobid, itemid, holdinqueue) values ('fitterStatus', '7', 1, 'false')`)
const run = () => UploadCachedData(async () => true)

test('a run with nothing to send gives only a sign of life, whatever the answer; one with something needs a session', async () => {
  await control('answers', { path: '/TabletAPI/SignalHeartbeat', status: 401 })
  expect(await run()).toBe(false)
  expect([await calls(), prompts]).toEqual([['SignalHeartbeat'], []])
  // The server still answers 401, but now there is something to send, so the fitter is told that
  // the session is invalid.
  await queueStatus()
  await run()
  expect(prompts).toMatchObject([{ text: 'Invalid Session Token - logging out...' }])
})

test('a run that empties the queue tells so; one that does not leaves the device unsynced', async () => {
  // The first run keeps the item, so the queue is not empty and the device counts as unsynced. The
  // second run removes it, and only then is the end date sent.
  const handle = vi.spyOn(itemTypes.fitterStatus, 'handle').mockResolvedValueOnce(keep).mockResolvedValue(remove())
  await queueStatus()
  expect([await run(), await synced()]).toEqual([false, 'false'])
  expect(await calls()).not.toContain('UpdateTabletQueueEndDate')
  expect([await run(), await synced()]).toEqual([true, 'true'])
  expect((await calls()).at(-1)).toBe('UpdateTabletQueueEndDate')
  expect(handle).toHaveBeenCalledTimes(2)
})

test('held items go once the server releases them', async () => {
  vi.spyOn(itemTypes.fitterStatus, 'handle').mockResolvedValue(remove())
  await queueStatus()
  await rows(`update uploadqueue set holdinqueue = 'true'`)
  // This answer serves one request, so the first run leaves the item held and gives false. The
  // next run is told true and sends it.
  await control('answers', { path: '/TabletAPI/QueueUnlockStatus', body: false, times: 1 })
  expect(await run()).toBe(false)
  await control('answers', { path: '/TabletAPI/QueueUnlockStatus', body: true })
  expect(await run()).toBe(true)
})

test('hours without a connection leave one entry in the log', async () => {
  await queueStatus()
  await control('answers', { path: '/TabletAPI/SignalHeartbeat', status: 0 })
  for (let count = 0; count < 5; count++) await run()
  expect(await rows('select location from log')).toEqual([['CheckConnectionToServer']])
})

test('a fault of a run is in the log, and ends it', async () => {
  await queueStatus()
  const after = vi.fn(async () => {
    throw new TypeError('Oh')
  })
  const turn = await openScreen(after)
  await turn(8)
  // The eighth tick does not wait for the run it starts, so the entry has to be polled for.
  await vi.waitFor(async () =>
    expect(
      await rows(`select location from log where description = 'The upload failed by a fault of its own'`),
    ).toEqual([['UploadCachedData']]),
  )
})

test('runs never overlap, whoever starts them', async () => {
  const ran: string[] = []
  const work = (name: string) => async () => {
    ran.push(`${name} begins`)
    // The pause gives the other two a chance to begin in between, which would show in `ran`.
    await new Promise(passed => setTimeout(passed, 5))
    ran.push(`${name} ends`)
  }
  await Promise.all([duringUpload(work('one')), duringUpload(work('two')), duringUpload(work('three'))])
  expect(ran).toEqual(['one', 'two', 'three'].flatMap(name => [`${name} begins`, `${name} ends`]))
})

test.each([
  ['job-main', false],
  ['jobstodo', true],
])('on %s uploads run by a setting: %s', async (screen, always) => {
  expect(await CheckIfAutoUploadAllowed(screen)).toBe(true)
  // With the setting off, 'job-main' no longer uploads, while 'jobstodo' does so regardless.
  await UpdateTabletSetting('allowuploadwhilejobinprogress', false)
  expect(await CheckIfAutoUploadAllowed(screen)).toBe(always)
})

/** A screen with a clock that the test turns. */
async function openScreen(after?: () => Promise<void>) {
  let tick = async (): Promise<unknown> => null
  awaitNextScreen()
  // Takes the place of the clock: it keeps the work it is given instead of repeating it, so time
  // passes only when a test calls the returned function.
  await StartBackgroundUploadTimer((_, work) => (tick = work), 'home', after)
  stopUploadsWithoutTimer()
  await vi.waitFor(async () => expect(await calls()).toContain('SignalHeartbeat'))
  return async (ticks: number) => {
    for (let left = ticks; left; left--) await tick()
  }
}

test('a run starts with the eighth tick; a pause keeps the countdown', async () => {
  const after = vi.fn(async () => {})
  const turn = await openScreen(after)
  // Five ticks count, the twenty during the pause do not, and two more make seven. The single tick
  // further down is the eighth.
  await turn(5)
  PauseUploadTimer()
  await turn(20)
  ResumeUploadTimer()
  await turn(2)
  // Empty work waits its turn behind a run that has begun. Without it, the check below could pass
  // merely because a run had not finished yet.
  await duringUpload(async () => {})
  expect(after).not.toHaveBeenCalled()
  await turn(1)
  await duringUpload(async () => {})
  expect(after).toHaveBeenCalledTimes(1)
})

test('a setting leaves photos out of pauses, where the screen has a timer', async () => {
  await rows(`insert into jobs (id) values ('7')`)
  await rows(`insert into photos (jobid, synced) values ('7', 'false')`)
  await UpdateTabletSetting('sendphotosonpause', false)
  await openScreen()
  await AddJobToUploadQueue('7', false)
  expect(await rows('select jobqueueid from queue_photos')).toEqual([])
  // From here no timer is running, so the setting no longer applies and the second snapshot, with
  // id 2, gets the photo.
  awaitNextScreen()
  await AddJobToUploadQueue('7', false)
  expect(await rows('select jobqueueid from queue_photos')).toEqual([[2]])
})

test('the default torque wrench number is forgotten after 12 hours, also during a pause', async () => {
  const turn = await openScreen()
  device.set('setting_torquewrenchnumber', 'W7')
  // One minute short of 12 hours, so the next tick keeps the number. With the full 12 hours below,
  // the tick clears both the number and its timestamp, although the timer is paused.
  device.set('setting_torquewrenchnumber_timestamp', String(Date.now() - 12 * 3_600_000 + 60_000))
  PauseUploadTimer()
  await turn(1)
  expect(device.get('setting_torquewrenchnumber')).toBe('W7')
  device.set('setting_torquewrenchnumber_timestamp', String(Date.now() - 12 * 3_600_000))
  await turn(1)
  expect([device.get('setting_torquewrenchnumber'), device.get('setting_torquewrenchnumber_timestamp')]).toEqual([
    null,
    null,
  ])
})

test.each([
  ['goes on under the next screen', true, 2],
  ['ends after the item in hand where the next screen has no timer', false, 1],
])('a run whose screen is left %s', async (_, hasTimer, handled) => {
  let sent = () => {}
  // The first item stays in hand until `sent` is called; later ones are done at once.
  const handle = vi
    .spyOn(itemTypes.fitterStatus, 'handle')
    .mockResolvedValue(remove())
    .mockImplementationOnce(() => new Promise(done => (sent = () => done(remove()))))
  await queueStatus()
  await queueStatus()
  const turn = await openScreen()
  await turn(8)
  await vi.waitFor(() => expect(handle).toHaveBeenCalled())
  awaitNextScreen()
  sent()
  // Time enough for the run to take the second item if it did not wait. It has to hold back until
  // it is known whether the next screen has a timer.
  await new Promise(passed => setTimeout(passed, 120))
  expect(handle).toHaveBeenCalledTimes(1)
  if (hasTimer) await StartBackgroundUploadTimer(() => {}, 'jobstodo')
  // If the new screen has started its timer, this stops nothing and the run handles the second
  // item too. Otherwise the run ends after the first.
  stopUploadsWithoutTimer()
  await duringUpload(async () => {})
  expect(handle).toHaveBeenCalledTimes(handled)
})

test('a screen that is left before its timer has started stops no uploads of the next', async () => {
  const handle = vi.spyOn(itemTypes.fitterStatus, 'handle').mockResolvedValue(remove())
  await queueStatus()
  // Holds the first screen's start at its sign of life, so that the next screen opens before the
  // first has asked for its clock.
  const server = await hold('/TabletAPI/SignalHeartbeat')
  awaitNextScreen()
  const left = vi.fn(() => {
    throw new Error('Left')
  })
  await StartBackgroundUploadTimer(left, 'jobstodo')
  await server.isAsked()
  await calls()
  const turn = await openScreen()
  // Lets the old screen go on, and its request for a clock throws. That failure must not touch the
  // new screen, whose eight ticks still have to send the item.
  await server.answer()
  await vi.waitFor(() => expect(left).toHaveBeenCalled())
  await turn(8)
  await duringUpload(async () => {})
  expect(handle).toHaveBeenCalled()
})
