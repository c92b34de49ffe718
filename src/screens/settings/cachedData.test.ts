/*
 * Runs the refresh of the cached lists against a test back office and checks what is requested,
 * stored, kept and reported. `control` and `answers` set how a path responds before the refresh
 * starts, and `asked` gives the requests that came in. The tables are then read to see which rows
 * and dates have changed.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { answers, asked, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { UpdateTabletSetting } from '@/database/settings'
import { inWords, readCachedLists, UpdateCachedData } from './cachedData'

beforeEach(() => useBackOffice())

const paths = {
  deactivated: '/TabletAPI/LoadDeactiveFleets',
  fleets: '/KorvelFleetAPI/LoadOwnedAndAccessibleNetworkFleets',
  vehicles: '/TabletAPI/CacheVehicleData_Chunk',
  brands: '/TabletAPI/GetBulkTyreBrands',
  workTypes: '/TabletAPI/GetWorkItemTypes',
}
const long = ['cache_fleetdata', 'cache_vehicledata', 'cache_tyrebranddata']
/**
 * Gives the tables of the lists that failed, so an empty array means success. They come in the
 * order of the steps, not in that of `tables`.
 */
const refresh = async (tables: string[], isComplete = false, say = (_: string, _position: number) => {}) =>
  (await UpdateCachedData(new Set(tables), isComplete, say)).map(({ table }) => table)
const dateOf = async (column: string, table: string) =>
  (await rows(`select ${column} from cache_lastupdated where name = ?`, table))[0]![0]

test('the lists stand there in the chosen language, those without a step only with their date', async () => {
  await rows(`update cache_lastupdated set lastupdated = 1790000000000 where name = 'cache_otclinks'`)
  // Without a name in the chosen language, the list is shown under the name of its table.
  await rows(`update cache_lastupdated set displayname_fr = null where name = 'cache_fleetdata'`)
  await UpdateTabletSetting('language', 'french')
  const lists = await readCachedLists()
  expect(lists.map(({ name }) => name)).toEqual([
    'cache_fleetdata',
    'Données du véhicule',
    'Données de la marque de pneu',
    'Données sur les modèles de pneu',
    'Données sur la taille des pneus',
    `Types d'objets de travail`,
    'Destinations de carcasse',
    'Policy Details (FR)',
    'OTC Links (FR)',
    'Policy Fleet Links (FR)',
  ])
  // A list that no step updates is still shown: with its date if it has one, otherwise with null.
  expect(lists.filter(({ canUpdate }) => !canUpdate).map(({ lastUpdated }) => lastUpdated)).toEqual([
    null,
    expect.stringMatching(/^2026\/09\/2\d/),
    null,
  ])
})

test('a complete refresh fetches all, and takes nothing that the jobs here need', async () => {
  await rows(`insert into cache_fleetdata (id, name) values (900, 'Open job'), (901, 'Sent job'), (902, 'No job')`)
  await rows(
    `insert into jobs (id, fleetid, vehicleid, status) values ('1', 900, 'T7', 9), ('2', 901, null, 12), ('3', null, null, 9)`,
  )
  await rows(`insert into cache_vehicleaxledata (vehicleid, axleOrder) values ('T7', 0), ('T8', 0)`)
  // The two dates differ so that the requests tell them apart. A complete refresh asks for fleets
  // and brands from 0, but for deactivated fleets still from 6000.
  await rows(`update cache_lastupdated set lastupdated = 5000, lastDeleted = 6000`)
  const said: [string, number][] = []
  expect(await refresh(long, true, (text, position) => said.push([text.split('_').at(-1)!, position]))).toEqual([])
  // Steps that were not chosen announce themselves too, but do not advance the position, so it
  // stays at 4 after the three chosen lists. The axles share position 2 with the vehicles, as they
  // are part of that step.
  expect(said).toEqual([
    ['cachefleets', 1],
    ['cachevehicles', 2],
    ['cacheaxles', 2],
    ['tyrebrands', 3],
    ['tyrepatterns', 4],
    ['tyresizes', 4],
    ['workitemtypes', 4],
    ['casingdestinations', 4],
  ])
  const since = Object.fromEntries(
    (await asked()).map(({ path, query }) => [path, new Date(query.syncDate!).getTime()]),
  )
  expect(since).toMatchObject({ [paths.deactivated]: 6000, [paths.fleets]: 0, [paths.brands]: 0 })
  expect(await rows('select id from cache_fleetdata where id >= 900')).toEqual([[900]])
  expect(await rows(`select vehicleid from cache_vehicleaxledata where vehicleid like 'T%'`)).toEqual([['T7']])
})

test('a list that fails keeps its rows and date, and the others follow', async () => {
  await rows(`insert into cache_fleetdata (id, name) values (900, 'Kept')`)
  // Deactivated fleets are removed before the fleets are fetched, so this failure ends the step
  // early and fleet 900 stays, even in a complete refresh.
  await control('answers', { path: paths.deactivated, status: 500 })
  await answers(paths.vehicles, [])
  await control('answers', { path: paths.workTypes, status: 500 })
  expect(await refresh([...long, 'cache_workitemtypes'], true)).toEqual([
    'cache_fleetdata',
    'cache_vehicledata',
    'cache_workitemtypes',
  ])
  expect([await rows('select id from cache_fleetdata'), await dateOf('lastDeleted', 'cache_fleetdata')]).toEqual([
    [[900]],
    null,
  ])
  // The first two lists failed in a row, but the server did answer, so the run goes on and the
  // brands get their date.
  expect(await dateOf('lastupdated', 'cache_tyrebranddata')).not.toBeNull()
})

test('a server that falls silent does not keep the fitter waiting at each list', async () => {
  // Only the timeouts are faked, so the other timers and the clock stay real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  for (const path of [paths.deactivated, paths.vehicles, paths.brands])
    await control('answers', { path, delay: 10_000_000 })
  const done = refresh(long)
  let isDone = false
  void done.then(() => (isDone = true))
  // Each try moves the faked time on by 61 seconds, so the long waits for an answer pass within
  // the ten real seconds allowed.
  await vi.waitFor(async () => {
    await vi.advanceTimersByTimeAsync(61_000)
    expect(isDone).toBe(true)
  }, 10_000)
  vi.useRealTimers()
  expect(await done).toEqual(long)
  // Two silences in a row end the requests. The brands are reported as failed without having been
  // asked for.
  expect((await asked()).map(({ path }) => path)).toEqual([paths.deactivated, paths.vehicles])
})

// A single word leaves nothing in front of it, and that empty part is dropped, so no "and"
// appears.
test.each([
  [['Fleet'], 'Fleet'],
  [['Fleet', 'Vehicle'], 'Fleet and Vehicle'],
  [['Fleet', 'Vehicle', 'Tyre Brand'], 'Fleet, Vehicle and Tyre Brand'],
])('what failed is told in one go: %s', (words, text) => expect(inWords(words)).toBe(text))
