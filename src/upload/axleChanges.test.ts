/*
 * Queues axle changes, runs upload passes against a back office that can be told to refuse, and
 * checks the calls, the queue tables and the layout on the device. A change lives in three tables,
 * `uploadqueue`, `queue_axleconfigs` and `queue_axles`, so several tests read all three to show
 * that nothing is left behind. The tests cover success, a device that cannot write, refusals of
 * either call, several changes to one vehicle, and vehicles that the server does not have.
 */
import { beforeEach, expect, test } from 'vitest'
import { asked, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { GetKorvelVehicleDetailsById } from '@/server/vehicles'
import type { VehicleAxle } from '@/vehicles/axleConfig'
import { AddAxleConfigChangeToUploadQueue } from './axleChanges'
import { ProcessUploadQueue } from './pass'
import { AddQueueItem } from './queue'

const sendAxles = '/TabletAPI/UpdateListOfAxleDetails'
const sendText = '/KorvelAPI/UpdateVehicleOsvAxleConfig'

const axles: VehicleAxle[] = [
  { axleOrder: 0, axleType: 'axle_steer', numWheels: 2 },
  { axleOrder: 1, axleType: 'axle_steer_drive', numWheels: 2 },
  { axleOrder: 2, axleType: 'axle_drive', numWheels: 4 },
]

beforeEach(async () => {
  useBackOffice()
  // The device starts with one steering axle, so a layout of '2S;' later on means that no new text
  // was stored.
  await rows(`insert into cache_vehicledata (id, osvaxleconfig) values ('10001', '2S;'), ('T4', '2S;')`)
})

const pass = () => ProcessUploadQueue(async () => true)
const calls = async () => (await asked()).filter(({ path }) => path === sendAxles || path === sendText)
/**
 * The order by id is the order in which the items were queued.
 */
const held = () => rows('select type, jobid, holdinqueue from uploadqueue order by id')
const layout = async () => (await rows(`select osvaxleconfig from cache_vehicledata where id = '10001'`))[0]![0]

test('the server gets all axles of the vehicle, and then their text', async () => {
  await AddAxleConfigChangeToUploadQueue('10001', 1_790_000_000_000, axles)
  await pass()
  const date = '/Date(1790000000000)/'
  expect(await calls()).toMatchObject([
    {
      body: {
        vehicleId: '10001',
        'axleConfigList[]': axles.map(({ axleOrder, axleType, numWheels }) =>
          JSON.stringify({
            axleConfigId: -1,
            axleType,
            axleOrder,
            numTires: numWheels,
            vehicleId: '10001',
            createdDate: date,
            modifiedDate: date,
            current: true,
            createdBy: -1,
            lastModifiedBy: -1,
          }),
        ),
      },
    },
    { query: { vehicleId: '10001', osvAxleConfig: '2S;2SD;4D;' } },
  ])
  // Each axle gives its number of wheels and its letters: 2 steering, 2 steering and driven, 4
  // driven.
  expect(await layout()).toBe('2S;2SD;4D;')
  expect(
    await rows(
      'select id from uploadqueue union all select id from queue_axleconfigs union all select id from queue_axles',
    ),
  ).toEqual([])
})

test('a device that is full as the server takes the axles stores their text later', async () => {
  await AddAxleConfigChangeToUploadQueue('10001', 5, axles)
  // SQLite now refuses every write but still reads. The first pass can reach the server, yet can
  // neither store the text nor remove the item. The pass after writes are allowed again must do
  // both.
  await rows('pragma query_only = on')
  await pass()
  await rows('pragma query_only = off')
  await pass()
  expect([await layout(), await held()]).toEqual(['2S;2SD;4D;', []])
})

test('a text that the server will not have undoes nothing', async () => {
  await AddAxleConfigChangeToUploadQueue('10001', 0, axles)
  // Just the second call fails. The server has the axles by then, so the change counts as sent and
  // leaves the queue, while the device keeps its old text.
  await control('answers', { path: sendText, status: 500 })
  await pass()
  expect([await held(), await layout()]).toEqual([[], '2S;'])
  // The server's own text follows from the axles, without the call that failed.
  expect((await GetKorvelVehicleDetailsById(10_001))!.OsvAxleConfig).toBe('2S;2SD;4D;')
})

test('axles that the fitter has changed again are not taken back on the device', async () => {
  await AddAxleConfigChangeToUploadQueue('10001', 0, axles.slice(0, 2))
  await AddAxleConfigChangeToUploadQueue('10001', 0, axles)
  // The device already shows the three axles of the second change, while the first in the queue
  // still has two.
  await rows(`update cache_vehicledata set osvaxleconfig = '2S;2SD;4D;'`)
  // Allows one turn: the check gives true at 1 and false from 0 on, so the second change stays
  // queued. Sending the first must not put '2S;2SD;' on the device.
  let turns = 1
  await ProcessUploadQueue(async () => turns-- > 0)
  expect(await held()).toHaveLength(1)
  expect(await layout()).toBe('2S;2SD;4D;')
})

test('a refusal holds whatever names the vehicle, and the log knows', async () => {
  await AddAxleConfigChangeToUploadQueue('10001', 0, axles)
  // Two items of another type, one for the same vehicle and one for a different vehicle, show that
  // the hold goes by vehicle and not by type.
  await AddQueueItem({ type: 'fitterStatus', jobId: 'D1_7', vehicleId: '10001', itemId: 1 })
  await AddQueueItem({ type: 'fitterStatus', jobId: 'D1_8', vehicleId: '10002', itemId: 1 })
  await control('answers', { path: sendAxles, status: 400 })
  await pass()
  expect(await held()).toEqual([
    ['axleconfig', '', 'true'],
    ['fitterStatus', 'D1_7', 'true'],
    ['fitterStatus', 'D1_8', 'false'],
  ])
  expect(
    await rows(`select description, errorcode from log where location = 'PushAxleConfigUpdate/ErrorHandler'`),
  ).toEqual([['Supsended upload queue for items with vehicle ID 10001', 0]])
  // The held change is not sent again, so the count of calls stays at the one that was refused.
  await pass()
  expect(await calls()).toHaveLength(1)
})

test('a change that was held does not follow a later one', async () => {
  await AddAxleConfigChangeToUploadQueue('10001', 0, axles.slice(0, 2))
  // Refuses once, so the first change is held and the second gets through. Its success must clear
  // the rows of both.
  await control('answers', { path: sendAxles, status: 500, times: 1 })
  await pass()
  await AddAxleConfigChangeToUploadQueue('10001', 0, axles)
  await pass()
  expect(
    await rows(
      'select id from uploadqueue union all select id from queue_axleconfigs union all select id from queue_axles',
    ),
  ).toEqual([])
})

test('axles wait until the server has made their vehicle, and no longer where nobody will: the job tells of them', async () => {
  // T4 is a vehicle that the server has yet to make. '0' has no such row, so nothing will give it
  // a server id and its change is dropped at once.
  await rows(`insert into pending_newvehicles (id, holdinqueue) values ('T4', 'false')`)
  for (const vehicleId of ['T4', '0']) await AddAxleConfigChangeToUploadQueue(vehicleId, 0, axles)
  await pass()
  expect([await calls(), await rows('select vehicleid from uploadqueue')]).toEqual([[], [['T4']]])
  // After two refusals T4 is no longer waited for, and its change goes the same way, without a
  // call.
  await rows('update pending_newvehicles set refusals = 2')
  await pass()
  expect([
    await calls(),
    await rows(
      'select id from uploadqueue union all select id from queue_axleconfigs union all select id from queue_axles',
    ),
  ]).toEqual([[], []])
})
