/*
 * Times the app's database work and screens on a full device and returns the results as text.
 * `bench` runs in a fixed order, since its steps build on each other: the open database, the
 * session, the downloaded tables, then the jobs. The app's times come from `time`, which subtracts
 * what the replaced `fetch` adds to `waited`. Both downloads are also compared with the worker's
 * own time for writing the same rows.
 */
import 'quasar/dist/quasar.css'
import '@/app/style.css'
import { sql } from 'kysely'
import { Quasar } from 'quasar'
import { createApp, nextTick } from 'vue'
import App from '@/app/App.vue'
import { GetVehiclesByLocation } from '@/audits/vehicles'
import { database } from '@/database/connection'
import { SetupDatabase } from '@/database/creation'
import { JobType } from '@/database/kinds'
import { openDatabase } from '@/database/open'
import { contains } from '@/database/query'
import type { TableName } from '@/database/schema/schema'
import { openPage, page, type ScreenName } from '@/device/page'
import { device, session } from '@/device/stores'
import { UpdateCache_TyreBrandData, UpdateCache_TyrePatternData, UpdateCache_TyreSizeData } from '@/reference/catalogue'
import { UpdateCache_OtcTyreLinks } from '@/reference/products'
import { searchBrands, searchSizes } from '@/reference/tyreSearch'
import { GetOtcTyreLinks } from '@/server/pulls'
import { AuthenticateLogin } from '@/server/account'
import { UpdateCache_VehicleAxleData } from '@/vehicles/axles'
import { UpdateCache_VehicleData } from '@/vehicles/cache'
import { GetVehicleByRegOrFleetCode } from '@/vehicles/search'

/**
 * Made here and not inside `openDatabase`, since `measureBareSqlite` must post to the same worker
 * that holds the open database.
 */
const worker = new Worker(new URL('./worker.ts', import.meta.url), { type: 'module' })
const ms = (value: number) => `${value < 10 ? value.toFixed(1) : Math.round(value)} ms`

/** The time spent on waiting for the server. It does not count, since no change to the app can shorten it. */
let waited = 0
const originalFetch = fetch
window.fetch = async (...call) => {
  const started = performance.now()
  const answer = await originalFetch(...call)
  // The body is read to its end within the measured span, since `fetch` already resolves at the
  // headers. A body can be read only once, so the caller gets a new response with the same bytes,
  // status and headers.
  const body = await answer.arrayBuffer()
  waited += performance.now() - started
  return new Response(body, answer)
}

async function time(work: () => Promise<unknown>) {
  const started = performance.now()
  // All runs share `waited`, so two of them must not overlap. If 900 ms pass and 300 of them were
  // waiting, the result is 600.
  waited = 0
  await work()
  return performance.now() - started - waited
}

/** Gives the median time of nine runs. */
async function median(work: (visit: number) => Promise<unknown>) {
  const took: number[] = []
  for (let visit = 0; visit < 9; visit++) took.push(await time(() => work(visit)))
  // Without the comparison, `sort` would order the numbers as text. Index 4 is the middle of nine,
  // so one slow first visit does not decide the result.
  return took.sort((a, b) => a - b)[4]!
}

interface Download {
  took: number
  /** The longest time in which the page did not react to a touch. The browser reports only 50 ms and more. */
  longestTask: string
}

async function measureDownload(download: () => Promise<unknown>): Promise<Download> {
  let longest = 0
  const observer = new PerformanceObserver(list => {
    for (const { duration } of list.getEntries()) longest = Math.max(longest, duration)
  })
  observer.observe({ type: 'longtask' })
  const took = await time(download)
  // The browser reports a long task only after its end.
  await new Promise(passed => setTimeout(passed, 100))
  observer.disconnect()
  return { took, longestTask: longest ? ms(longest) : 'below 50 ms' }
}

/** Gives the time that SQLite alone needs for the same rows and indexes, in the same worker. */
async function measureBareSqlite(tables: Partial<Record<TableName, number[]>>) {
  let total = 0
  for (const [table, indexed] of Object.entries(tables) as [TableName, number[]][]) {
    // The names are dropped, so `indexed` counts columns from 0 in the order of `selectAll`. The
    // table must hold a row, since the worker derives columns and key from the first.
    const rows = (await database.selectFrom(table).selectAll().execute()).map(row => Object.values(row))
    total += await new Promise<number>(done => {
      // The worker serves the app too, so only a message with `took` counts. Old listeners remain,
      // but a later result can't change a settled promise.
      worker.addEventListener('message', ({ data }: MessageEvent<{ took?: number }>) => data.took && done(data.took))
      worker.postMessage({ bare: { rows, indexed } })
    })
  }
  return total
}

const compare = ({ took, longestTask }: Download, bareTime: number) =>
  `${(took / bareTime).toFixed(2)} (${ms(took)} / ${ms(bareTime)}), longest task ${longestTask}`

const downloadVehicles = () =>
  UpdateCache_VehicleData({ count: '', downloaded: '', processing: '' }, (axles, tx) =>
    UpdateCache_VehicleAxleData(axles, false, tx),
  )

async function downloadCatalogue() {
  // Run together, these would have overlapping waits, and `waited` would count the same moment
  // more than once.
  await UpdateCache_TyreSizeData(0, false)
  await UpdateCache_TyreBrandData(0, false)
  await UpdateCache_TyrePatternData(0, false)
  await UpdateCache_OtcTyreLinks(await GetOtcTyreLinks(0))
}

/** Fills the database with as many jobs as pile up on a device until they are deleted. */
async function fillJobs(jobs: number, vehicleId: string) {
  const numbers = (count: number) =>
    sql`with recursive numbers (n) as (select 1 union all select n + 1 from numbers where n < ${count})`
  await sql`insert into cache_workitemtypes (id, classificationid) values (1, 1)`.execute(database)
  await sql`${numbers(jobs)} insert into jobs (id, vehicleid, osvaxleconfig) select cast(n as text), ${vehicleId}, '2S;2S;4D;4D;' from numbers`.execute(
    database,
  )
  // Each job gets 20 items, five for each letter from A to D. With 500 jobs, n = 1250 belongs to
  // job 251, and 1250 / 500 = 2 gives the letter C, so its wheel is C1.
  await sql`${numbers(jobs * 20)} insert into workitems (jobid, wheelposition, workitemtypeid, isparent, completeddate, treaddepthouter)
    select cast(n % ${jobs} + 1 as text), char(65 + n / ${jobs} % 4) || (n % 2 + 1), 1, 'true', 1, 8 from numbers`.execute(
    database,
  )
}

/** Gives the time from the tap until the screen has all its content and begins to fade in. */
const measureOpening = (screen: ScreenName) =>
  median(async visit => {
    // Visit 0 also mounts the app, so it takes longer than the visits that only change the screen.
    openPage(screen)
    if (!visit)
      createApp(App)
        .use(Quasar)
        .mount(document.body.appendChild(document.createElement('div')))
    // Vue changes the page a tick later, so an earlier look could still find the former state.
    await nextTick()
    while (!document.querySelector('#all.shown')) await new Promise(requestAnimationFrame)
    if (page.value.screen !== screen) throw new Error(`${screen} did not open`)
  })

async function bench(user: string, password: string) {
  const opening = await time(() => openDatabase(() => worker))
  const creating = await time(SetupDatabase)
  device.set('connectionstring', `${location.origin}/api`)
  session.set('sessiontoken', await AuthenticateLogin(user, password, 'bench', ''))

  const vehicles = await measureDownload(downloadVehicles)
  const catalogue = await measureDownload(downloadCatalogue)
  // A row far into the table. This throws if the download stored 70,000 vehicles or fewer.
  const { vrm } = await database
    .selectFrom('cache_vehicledata')
    .select('vrm')
    .offset(70_000)
    .limit(1)
    .executeTakeFirstOrThrow()
  const lookup = await time(() => GetVehicleByRegOrFleetCode(vrm!, true))
  // Searches four characters from the second on: `BN70000 XYZ` would give `N700`.
  const search = await time(() =>
    database
      .selectFrom('cache_vehicledata')
      .select(['id', 'vrm'])
      .where(contains('vrm', vrm!.slice(1, 5)))
      .orderBy('vrm')
      .limit(15)
      .execute(),
  )
  await fillJobs(500, '10000')
  await database
    .insertInto('jobs')
    .values({ id: 'audit', jobtypeid: JobType.FleetAudit, fleetid: 100, locationid: '1' })
    .execute()
  const atLocation = await median(() => GetVehiclesByLocation('audit'))
  // One of the jobs that `fillJobs` numbered from 1 to 500. It is set before the screen opens.
  session.set('currentjobid', '250')
  const jobScreen = await measureOpening('job-main')
  session.set('currentwheelpos', 'A1')
  const wheelScreen = await measureOpening('wheelposition')
  const brand = await time(() => searchBrands('or'))
  const size = await time(() => searchSizes('22', 1))
  // The bare runs start only here, when the app's own times are taken and the tables hold the rows
  // to copy.
  return {
    'opening the database': ms(opening),
    'creating its tables': ms(creating),
    'first download of 100,000 vehicles with their axles, against bare SQLite': compare(
      vehicles,
      await measureBareSqlite({ cache_vehicledata: [1], cache_vehicleaxledata: [] }),
    ),
    'first download of the tyre catalogue, against bare SQLite': compare(
      catalogue,
      await measureBareSqlite({
        cache_tyresizedata: [1, 2],
        cache_tyrebranddata: [1],
        cache_tyrepatterndata: [3],
        cache_otclinks: [],
      }),
    ),
    'a vehicle by its registration, of 100,000': ms(lookup),
    'vehicles by a part of it': ms(search),
    'those at the location of an audit': ms(atLocation),
    'opening a job, beside the fade': ms(jobScreen),
    'opening one of its wheels': ms(wheelScreen),
    'a brand, and a size of it, by two letters': `${ms(brand)}, ${ms(size)}`,
  }
}

declare global {
  interface Window {
    bench: typeof bench
  }
}
// Set last, as the sign for `bench/run.js` that the module has loaded.
window.bench = bench
