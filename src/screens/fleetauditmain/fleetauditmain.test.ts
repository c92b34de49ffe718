/*
 * Exercises the logic beneath the fleet audit screen without a page: making an individual
 * inspection, searching fleets and locations, and reading last-audit dates. The inspection tests
 * script the server's answer, call NewIndividualInspection, and then compare what it leaves in
 * jobs, in uploadqueue and as the current job. The search tests fill the cache tables with
 * percent-encoded names and expect readable ones back. The dates are judged against a fixed
 * moment, so their results do not move with the clock.
 */
import { beforeEach, expect, test } from 'vitest'
import { answers, asked, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { liveStock, setCompany } from '~test/fitter'
import { device } from '@/device/stores'
import { currentJob } from '@/jobs/currentJob'
import { findCompanies, findFleetsOf, findLocations, locationsOf } from './fleets'
import { NewIndividualInspection } from './individual'
import { lastAudit } from './lastAudit'

const initiate = '/TabletAPI/InitiateTabletJob'
const place = { locationId: 12, location: "Bob's yard" }

// Vehicle '1' has an id that the server knows, while 'T4' stands for one that exists only on the
// device so far. The registration is stored encoded: A%271 is A'1.
beforeEach(async () => {
  useBackOffice()
  device.set('deviceidentifier', 'D1')
  device.set('userid', '77')
  device.set('wmsCurrentTransactionCount', '12')
  setCompany(liveStock)
  await rows(
    `insert into cache_vehicledata (id, vrm, fleetid, osvaxleconfig) values ('1', 'A%271', 100, '2S;'), ('T4', 'D', 100, null)`,
  )
})

/**
 * Gives the first row, or undefined while no job exists. The order of the columns matters: tests
 * below read the id at index 0 and the batch number at index 8.
 */
const job = async () =>
  (
    await rows(
      `select id, companyjobid, jobtypeid, fleetid, vehicleid, vehiclevrm, locationid, isIndividualAudit, batchnumber, status from jobs`,
    )
  )[0]
const waiting = async () => (await rows('select type from uploadqueue')).flat()

test('a single vehicle is inspected under the id that the server gives at once', async () => {
  // The reply's 900 becomes the job's id, as text, and 7 its companyjobid. As the server already
  // has the job, nothing is put in the upload queue.
  await answers(initiate, { KorvelUniqueJobId: 900, JobSeedId: 7 })
  expect(await NewIndividualInspection('1', place)).toBe('job-main')
  expect(await job()).toEqual(['900', 7, 2, 100, '1', 'A%271', '12', 'true', 'null', null])
  expect([await waiting(), currentJob()]).toMatchObject([
    [],
    {
      id: '900',
      inspection: 'individual',
      vehicle: { vehicleId: '1', locationid: '12', wheelPositions: ['A1', 'A2'] },
    },
  ])
})

// A body of 0 is falsy, so it counts as no reply; status 0 is a call without an answer; and T4 is
// never sent, because its id is not one of the server's.
test.each([
  ['the server queues it', '1', { body: 0 }, false],
  ['the answer is lost', '1', { status: 0 }, true],
  ['the vehicle is new', 'T4', {}, false],
])('it waits for the server where %s, and the warehouse hears nothing', async (_, vehicleId, answer, isKnown) => {
  await control('answers', { path: initiate, ...answer })
  expect(await NewIndividualInspection(vehicleId, place)).toBe('job-main')
  const { id } = currentJob()
  expect([(await job())![0], (await job())![8], await waiting()]).toEqual([id, id, ['PendingNewJob']])
  // The composite id is kept only where the answer was lost, since the server may then have made
  // the job under it. For T4 no request is found, so sent is undefined and can't match.
  const sent = (await asked()).find(({ path }) => path === initiate)?.query.jobCompositeId
  const [[compositeId]] = (await rows('select jobcompositeid from pending_newjobs')) as [[string]]
  expect(compositeId === sent).toBe(isKnown)
})

test('where the server refuses it, or the vehicle has gone, nothing is made', async () => {
  await control('answers', { path: initiate, status: 400 })
  await expect(NewIndividualInspection('1', place)).rejects.toMatchObject({ status: 400 })
  // Vehicle 99 is not in the cache, so the call ends with null before the server is asked. The
  // refusal above was thrown before the job row was written, hence the empty table and queue.
  expect([await NewIndividualInspection('99', place), await job(), await waiting()]).toEqual([null, undefined, []])
})

test('fleets are found by company, and their locations by name', async () => {
  // Company 9, which owns fleet 14, is left out on purpose: the join drops that fleet, so Penmoor
  // counts one fleet and no third company appears.
  await rows(`insert into cache_companydata (id, name) values (1, 'O%27Dell'), (2, 'Penmoor')`)
  await rows(
    `insert into cache_fleetdata (id, fullname, companyid) values (10, 'Marlow%27s', 1), (11, 'Old Marlow', 1), (12, 'Marlow', 2), (13, 'Else', 2), (14, 'Marlow', 9)`,
  )
  await rows(
    `insert into cache_locations (id, locationname, fleetid) values (1, 'Yard%27s', 10), (2, 'Depot', 10), (3, 'Yard', 11)`,
  )
  expect(await findCompanies('marLOW')).toEqual([
    { value: 1, text: "O'Dell (2)" },
    { value: 2, text: 'Penmoor (1)' },
  ])
  // The apostrophe is matched against the stored %27, so Old Marlow of the same company is not
  // found.
  expect((await findFleetsOf(1, "marlow'")).map(({ fleetName, companyName }) => [fleetName, companyName])).toEqual([
    ["Marlow's", "O'Dell"],
  ])
  expect([
    (await locationsOf(10)).map(({ text }) => text),
    (await findLocations(10, "d'")).map(({ value }) => value),
  ]).toEqual([['Depot', "Yard's"], [1]])
})

const day = 86_400_000
const now = new Date(2026, 11, 23, 12).getTime()
// Exactly 28 days is neither old nor fresh, and one second more is old. The third form has no zone
// and no milliseconds, unlike the text that toString gives.
test.each([
  [new Date(now - 28 * day).toString(), '25/11/2026', null],
  [new Date(now - 28 * day - 1000).toString(), '25/11/2026', 'old'],
  [new Date(now - day).toISOString().slice(0, 19), '22/12/2026', 'fresh'],
])('last audited %s', (stored, text, age) => expect(lastAudit(stored, now)).toMatchObject({ text, age }))
// 23:30 at one hour ahead of UTC is 22:30 UTC. The offset in the text has to count, whatever zone
// the device is in.
test('last audited in another zone', () =>
  expect(lastAudit('Tue Jun 23 2026 23:30:00 GMT+0100 (British Summer Time)', now)!.time).toBe(
    Date.UTC(2026, 5, 23, 22, 30),
  ))
// The word NULL and a date in the year 1 count as no audit, just as a database null does, so
// callers have a single null to check for.
test.each([null, '', 'NULL', '0001-01-01T00:00:00'])('never audited: %s', stored =>
  expect(lastAudit(stored)).toBeNull(),
)
