/*
 * Runs the vehicle download against a fake back office and a test database, and checks which
 * vehicles and axles are stored, kept or removed. The download hands the axles that it read to a
 * callback together with its transaction, so the caller decides how they are stored. Most tests
 * only collect them there; one stores them, to show that vehicles and axles succeed or fail
 * together. The rest call the axle functions directly, or store and look up a vehicle made on the
 * device.
 */
import { watch } from 'vue'
import { beforeEach, expect, test, vi } from 'vitest'
import { answers, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { progress } from '@/database/progress'
import { CallFailed } from '@/server/failures'
import type { ParsedAxle } from './axleConfig'
import { SignInRefreshAxleData, UpdateCache_VehicleAxleData } from './axles'
import * as cache from './cache'

const path = '/TabletAPI/CacheVehicleData_Chunk'
const texts = { count: 'Count ', downloaded: 'Downloaded', processing: 'Processing ' }
const vehicle = (VehicleId: number, more = {}) => ({
  VehicleId,
  RegistrationNumber: `O'N ${VehicleId}`,
  Make: 'Strand',
  FleetId: 100,
  CompanyId: 3,
  CompanyName: null,
  FleetNumber: 'F1',
  IsTrailer: true,
  OsvAxleConfig: '2S;4D;',
  LocationId: null,
  LastInspectedDate: null,
  ...more,
})
/**
 * A download takes lists until it gets an empty one, hence the second answer. The callback only
 * keeps the axles, so nothing is written to the axle table.
 */
const download = async (...vehicles: unknown[]) => {
  await answers(path, vehicles, [])
  let found: ParsedAxle[] = []
  await cache.UpdateCache_VehicleData(texts, async axles => void (found = axles))
  return found
}
const ids = async () => (await rows('select id from cache_vehicledata order by id')).flat()
const axles = () =>
  rows('select vehicleid, axleOrder, axleType, numWheels from cache_vehicleaxledata order by vehicleid, id')
const log = () => rows('select location, description, errorcode from log')
const dated = async () => (await rows('select name from cache_lastupdated where lastupdated is not null')).flat()

beforeEach(() => useBackOffice(1600))

test('a download replaces the vehicles, dates them and gives their axles', async () => {
  // Vehicle 1 is in the new list and vehicle 2 is not. The old mileage must not survive in the row
  // of vehicle 1.
  await rows(`insert into cache_vehicledata (id, vrm, mileage) values ('1', 'OLD', 9), ('2', 'GONE', 9)`)
  const found = await download(
    vehicle(1),
    vehicle(3, {
      RegistrationNumber: null,
      FleetId: null,
      IsTrailer: false,
      OsvAxleConfig: '',
      LocationId: 8,
      LastInspectedDate: '2026',
    }),
  )
  // Missing values are stored in different ways: a registration or company name as an empty text,
  // a layout or inspection date as the text NULL, and a fleet or location as a real null.
  expect(await rows('select * from cache_vehicledata')).toEqual([
    ['1', 'O%27N 1', 'Strand', 100, 3, '', 'F1', null, 'true', '2S;4D;', null, null, 'NULL'],
    ['3', '', 'Strand', null, 3, '', 'F1', null, 'false', 'NULL', null, 8, '2026'],
  ])
  expect(found).toEqual([
    { vehicleId: 1, axleOrder: 0, axleType: 'axle_steer', numTyres: 2 },
    { vehicleId: 1, axleOrder: 1, axleType: 'axle_drive', numTyres: 4 },
  ])
  // The axle table has no date, since the callback stored no axles.
  expect(await dated()).toEqual(['cache_vehicledata'])
  expect(await rows(`select 1 from sqlite_master where name = 'index_vrm'`)).toHaveLength(1)
})

test('vehicles are dated by the moment of asking: what the server changed meanwhile comes the next time', async () => {
  // Only Date is faked. The real timers keep running for whatever waits during the download.
  vi.useFakeTimers({ now: 5000, toFake: ['Date'] })
  // The clock moves on while the axles are handed over. A date taken after that would be 9000, and
  // the next download could miss changes made in between.
  await cache.UpdateCache_VehicleData(texts, async () => void vi.setSystemTime(9000))
  vi.useRealTimers()
  expect(await rows(`select lastupdated from cache_lastupdated where name = 'cache_vehicledata'`)).toEqual([[5000]])
})

test('all of a long list is written, and told as it goes', async () => {
  const seen: string[] = []
  // Without the sync flush Vue would join changes that follow each other closely, and some of the
  // texts would never be seen.
  const stop = watch(progress, text => seen.push(text), { flush: 'sync' })
  await cache.UpdateCache_VehicleData(texts, async () => {})
  stop()
  expect(await ids()).toHaveLength(1600)
  // The last count is 998 of 1600, so nothing may wait for a text in which the count reaches the
  // total.
  expect(seen).toEqual([
    'Count 1600',
    'Downloaded',
    'Processing 1600',
    ...[0, 499, 998].map(count => `Processing ${count}/1600`),
  ])
})

test('a job that the server does not have in full keeps its vehicle, and one that the server has yet to make stays', async () => {
  await rows(`insert into pending_newvehicles (id) values ('T2')`)
  // Paused and completed jobs differ in what counts as sent. Job 2 is synced but only paused, so
  // it keeps its vehicle; of the jobs with status 11, those not synced keep theirs and the synced
  // one does not.
  await rows(`insert into jobs (id, vehicleid, status, sentdate, synced) values
    ('new', 'T1', null, null, null), ('paused', 2, 9, 5000, 'true'), ('completed', '3', 11, '', 'false'), ('completed after a pause', 4, 11, 5000, 'false'),
    ('sent', '5', 12, 5000, 'true'), ('sent too', '6', 11, 5000, 'true'), ('none', null, 4, null, null), ('not held', 99, 4, null, null)`)
  for (const id of ['T1', 'T2', '2', '3', '4', '5', '6', '7']) {
    await rows(
      `insert into cache_vehicledata (id, vrm, make, companyname, fleetnumber, locationid) values (?, 'Own', 'Own', 'Own', 'Own', 1)`,
      id,
    )
  }
  // The two sent jobs are missing here. A job without a vehicle, or with one that is not held, is
  // still listed, but without vehicle details.
  expect((await cache.CheckJobsForVehicleId()).map(({ jobId, vehicleInfo }) => [jobId, vehicleInfo?.id])).toEqual([
    ['new', 'T1'],
    ['paused', '2'],
    ['completed', '3'],
    ['completed after a pause', '4'],
    ['none', undefined],
    ['not held', undefined],
  ])
  expect(await download(vehicle(2, { LastInspectedDate: '2026' }), vehicle(8))).toHaveLength(4)
  // Vehicles 5 and 6 go because their jobs are sent, and 7 because no job names it. T2 has no job
  // either, but stays as a vehicle entered here.
  expect(await ids()).toEqual(['2', '3', '4', '8', 'T1', 'T2'])
  // A kept vehicle that is in the list takes over make, fleet, company id, layout and inspection
  // date, but keeps its own names and location. One that is not in the list, like 3, keeps its
  // row.
  expect(await rows(`select * from cache_vehicledata where id in ('2', '3')`)).toEqual([
    ['2', 'Own', 'Strand', 100, 3, 'Own', 'Own', null, 'true', '2S;4D;', null, 1, '2026'],
    ['3', 'Own', 'Own', null, null, 'Own', 'Own', null, null, null, null, 1, 'NULL'],
  ])
})

test.each([
  [9, 'Here'],
  [null, '2026'],
  [12, '2026'],
  [15, '2026'],
])('the date of an inspection with status %s that was made here: %s', async (status, date) => {
  // Job j is open in every case, so the vehicle is kept whatever the status of the inspection.
  // Only that status then decides whose date holds.
  await rows(`insert into jobs (id, jobtypeid, vehicleid, status) values ('i', 5, 2, ?), ('j', 1, 2, 4)`, status)
  await rows(`insert into cache_vehicledata (id, lastinspected) values ('2', 'Here')`)
  await download(vehicle(2, { LastInspectedDate: '2026' }))
  expect(await rows('select lastinspected from cache_vehicledata')).toEqual([[date]])
})

test.each([
  ['fails', { status: 500 }, CallFailed],
  ['is empty', { body: [] }, 'no vehicles'],
  ['can not be read', { body: [{}], times: 1 }, 'No vehicle could be read'],
])('a download that %s leaves all as it was', async (_, answer, failure) => {
  await rows(`insert into cache_vehicledata (id) values ('7')`)
  await answers(path, [])
  // The unreadable record is given once, after which the empty list ends the download. Otherwise
  // the same record would come again and again.
  await control('answers', { path, ...answer })
  await expect(cache.UpdateCache_VehicleData(texts, async () => {})).rejects.toThrow(failure)
  expect(await ids()).toEqual(['7'])
  // Without a date, a failed download can't pass for a finished one.
  expect(await dated()).toEqual([])
})

test('of a vehicle that is listed twice the later record holds, with its axles', async () => {
  // Vehicle 2 is held for a job and vehicle 1 is new, so the later record has to win both where a
  // row is updated and where it is inserted.
  await rows(`insert into jobs (id, vehicleid, status) values ('j', 2, 4)`)
  await rows(`insert into cache_vehicledata (id) values ('2')`)
  const found = await download(
    vehicle(1),
    vehicle(2),
    vehicle(1, { Make: 'New', OsvAxleConfig: '2S;' }),
    vehicle(2, { Make: 'New', OsvAxleConfig: '2S;' }),
  )
  expect(await rows('select id, make, osvaxleconfig from cache_vehicledata order by id')).toEqual([
    ['1', 'New', '2S;'],
    ['2', 'New', '2S;'],
  ])
  // The earlier records have two axles each and the later ones one. A single axle for each vehicle
  // shows that the two layouts were not added together.
  expect(found.map(({ vehicleId, axleOrder }) => [vehicleId, axleOrder])).toEqual([
    [1, 0],
    [2, 0],
  ])
  expect(await rows('select description, details from log')).toEqual([
    ['The server listed records twice', '%22Records left out: 2%22'],
  ])
})

test('a vehicle or layout that can not be read stops no other', async () => {
  // A layout that is a number can't be split, so vehicle 1 is stored without axles. The last
  // record has no id and is left out entirely. The two axles are those of vehicle 2.
  expect(await download(vehicle(1, { OsvAxleConfig: 5 }), vehicle(2), { OsvAxleConfig: null })).toHaveLength(2)
  expect(await ids()).toEqual(['1', '2'])
  expect((await log()).map(([location, , code]) => [location, code])).toEqual([
    ['ConvertAxleConfigString', 0],
    ['UpdateCache_VehicleData', 100],
  ])
})

const axle = (vehicleId: number, axleOrder = 0): ParsedAxle => ({
  vehicleId,
  axleOrder,
  axleType: 'axle_drive',
  numTyres: 4,
})
/**
 * These axles have no type or count, which sets them apart from the ones that the tests write.
 */
const old = `insert into cache_vehicleaxledata (vehicleid, axleOrder) values ('1', 0), ('1', 1), ('2', 0)`

test('axles take the place of those of their vehicles, or of all', async () => {
  await rows(old)
  // An empty list names no vehicle, so without a complete refresh nothing is deleted.
  await UpdateCache_VehicleAxleData([], false)
  expect(await axles()).toHaveLength(3)
  await UpdateCache_VehicleAxleData([axle(1), { vehicleId: 3, axleOrder: 0 }], false)
  // Vehicle 1 had two axles and now has one, as its old ones are deleted first. Vehicle 2 is not
  // in the list and stays. The missing type and count of vehicle 3 are stored as an empty text and
  // 0.
  expect(await axles()).toEqual([
    ['1', 0, 'axle_drive', 4],
    ['2', 0, null, null],
    ['3', 0, '', 0],
  ])
  expect(await dated()).toEqual(['cache_vehicleaxledata'])
  // The complete refresh also clears vehicles 1 to 3, which the list does not name: no job, queued
  // change or entered vehicle protects them.
  await UpdateCache_VehicleAxleData(
    Array.from({ length: 500 }, (_, order) => axle(4, order)),
    true,
  )
  expect(await axles()).toHaveLength(500)
  await UpdateCache_VehicleAxleData([], true)
  expect(await axles()).toEqual([])
})

// The insert fails after the old axles of vehicle 1 are deleted, so only a rollback brings the
// count back to three. The failure is logged once, by the step that it happened in.
test.each([
  ['insert', 'Batch transaction query failed', 201],
  ['delete', 'Failed to delete existing axles in cache', 204],
])('axles whose %s fails leave the old ones', async (event, description, code) => {
  await rows(old)
  await rows(`create trigger fault before ${event} on cache_vehicleaxledata begin select raise(abort, 'fault'); end`)
  await expect(UpdateCache_VehicleAxleData([axle(1)], false)).rejects.toThrow(description)
  expect(await axles()).toHaveLength(3)
  expect((await log()).map(entry => entry.slice(1))).toEqual([[description, code]])
})

test('axles changed here hold until the server has heard of them, and vehicles never come without theirs', async () => {
  await rows(`insert into cache_vehicledata (id, make, osvaxleconfig) values ('1', 'Old', '2S;2D;2D;')`)
  await rows(old)
  await rows(`insert into queue_axleconfigs (vehicleid) values ('1')`)
  // Holds two downloads, each ended by an empty list. The second has only vehicle 3, and would
  // remove vehicles 1 and 2 if it succeeded.
  await answers(path, [vehicle(1), vehicle(2)], [], [vehicle(3)], [])
  // Both steps use the transaction of the download. On a connection of their own they would not be
  // undone together with the vehicles.
  const storeAxles: Parameters<typeof cache.UpdateCache_VehicleData>[1] = async (found, tx) => {
    await SignInRefreshAxleData(tx)
    await UpdateCache_VehicleAxleData(found, false, tx)
  }
  await cache.UpdateCache_VehicleData(texts, storeAxles)
  await UpdateCache_VehicleAxleData([axle(1), axle(2)], true)
  // Vehicle 1 takes the new make but keeps its layout, because a change of its axles is still
  // queued.
  expect(await rows('select id, make, osvaxleconfig from cache_vehicledata order by id')).toEqual([
    ['1', 'Strand', '2S;2D;2D;'],
    ['2', 'Strand', '2S;4D;'],
  ])
  // The complete refresh spares both axles of vehicle 1 and drops the new one from the list.
  // Vehicle 2 has its two downloaded axles replaced by one.
  expect((await axles()).map(([id]) => id)).toEqual(['1', '1', '2'])
  await rows(`create trigger fault before insert on cache_vehicleaxledata begin select raise(abort, 'fault'); end`)
  await expect(cache.UpdateCache_VehicleData(texts, storeAxles)).rejects.toThrow()
  expect(await ids()).toEqual(['1', '2'])
})

test('at sign-in the axles of jobs stay', async () => {
  await rows(old)
  // The job holds the number 1 and the axles the text '1', so the query has to cast. The job
  // without a vehicle matters too: a null among the ids would make "not in" true for no row, and
  // nothing would be deleted.
  await rows(`insert into jobs (id, vehicleid, status) values ('a', 1, 12), ('b', null, 4)`)
  await SignInRefreshAxleData()
  expect((await axles()).map(([id]) => id)).toEqual(['1', '1'])
})

const made = {
  vehicleId: 'T1',
  vrm: "O'N",
  fleetId: 100,
  fleetNumber: '',
  make: '',
  isTrailer: true,
  locationId: null,
  lastInspected: null,
}

test('a vehicle made here is stored whole, and found', async () => {
  await cache.AddNewVehicleToDatabase({ ...made, make: 'Old', locationId: 4 })
  // Storing the same id again replaces the whole row: the make and the location of the first call
  // are gone, not merged.
  await cache.AddNewVehicleToDatabase(made)
  expect(await cache.GetVehicleDetailsById('T1')).toEqual({
    id: 'T1',
    vrm: "O'N",
    make: '',
    fleetid: 100,
    companyid: null,
    companyname: null,
    fleetnumber: '',
    mileage: null,
    istrailer: 'true',
    osvaxleconfig: null,
    active: null,
    locationid: null,
    lastinspected: 'NULL',
  })
  expect(await rows('select vrm from cache_vehicledata')).toEqual([['O%27N']])
  expect(await cache.GetVehicleDetailsById(9)).toBeNull()
  // A vehicle that is not found is logged, but not as an error.
  expect(await rows('select description, iserror, errorcode from log')).toEqual([
    ['Failed to find single vehicle record.', 'false', 0],
  ])
})

test('a vehicle that lacks a text is not stored', async () => {
  // An empty make is accepted, as above, but null is refused and leaves no row.
  await expect(cache.AddNewVehicleToDatabase({ ...made, make: null })).rejects.toThrow('Failed to add new vehicle')
  expect(await ids()).toEqual([])
  expect(await rows('select description, details, errorcode from log where errorcode = 201')).toEqual([
    ['Failed to add new vehicle to local cache', '%22%22', 201],
  ])
})
