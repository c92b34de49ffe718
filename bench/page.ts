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

const worker = new Worker(new URL('./worker.ts', import.meta.url), { type: 'module' })
const ms = (value: number) => `${value < 10 ? value.toFixed(1) : Math.round(value)} ms`

/** What went to waiting for the server, which no writing can shorten. */
let waited = 0
const ask = fetch
window.fetch = async (...call) => {
  const started = performance.now()
  const answer = await ask(...call)
  const body = await answer.arrayBuffer()
  waited += performance.now() - started
  return new Response(body, answer)
}

async function time(work: () => Promise<unknown>) {
  const started = performance.now()
  waited = 0
  await work()
  return performance.now() - started - waited
}

/** How long it takes, of several times. */
async function median(work: (visit: number) => Promise<unknown>) {
  const took: number[] = []
  for (let visit = 0; visit < 9; visit++) took.push(await time(() => work(visit)))
  return took.sort((a, b) => a - b)[4]!
}

interface Download {
  took: number
  /** How long the page did not answer a touch at most. The browser tells only of 50 ms and more. */
  longestTask: string
}

async function watched(download: () => Promise<unknown>): Promise<Download> {
  let longest = 0
  const observer = new PerformanceObserver(list => {
    for (const { duration } of list.getEntries()) longest = Math.max(longest, duration)
  })
  observer.observe({ type: 'longtask' })
  const took = await time(download)
  // The last task is told of after its end.
  await new Promise(told => setTimeout(told, 100))
  observer.disconnect()
  return { took, longestTask: longest ? ms(longest) : 'below 50 ms' }
}

/** How long the same rows and indexes take bare SQLite in the same worker. */
async function bare(tables: Partial<Record<TableName, number[]>>) {
  let total = 0
  for (const [table, indexed] of Object.entries(tables) as [TableName, number[]][]) {
    const rows = (await database.selectFrom(table).selectAll().execute()).map(row => Object.values(row))
    total += await new Promise<number>(done => {
      worker.addEventListener('message', ({ data }: MessageEvent<{ took?: number }>) => data.took && done(data.took))
      worker.postMessage({ bare: { rows, indexed } })
    })
  }
  return total
}

const against = ({ took, longestTask }: Download, alone: number) =>
  `${(took / alone).toFixed(2)} (${ms(took)} / ${ms(alone)}), longest task ${longestTask}`

const downloadVehicles = () =>
  UpdateCache_VehicleData({ count: '', downloaded: '', processing: '' }, (axles, tx) =>
    UpdateCache_VehicleAxleData(axles, false, tx),
  )

async function downloadCatalogue() {
  await UpdateCache_TyreSizeData(0, false)
  await UpdateCache_TyreBrandData(0, false)
  await UpdateCache_TyrePatternData(0, false)
  await UpdateCache_OtcTyreLinks(await GetOtcTyreLinks(0))
}

/** Jobs pile up until they are cleared away. */
async function fillJobs(jobs: number, vehicleId: string) {
  const numbers = (count: number) =>
    sql`with recursive numbers (n) as (select 1 union all select n + 1 from numbers where n < ${count})`
  await sql`insert into cache_workitemtypes (id, classificationid) values (1, 1)`.execute(database)
  await sql`${numbers(jobs)} insert into jobs (id, vehicleid, osvaxleconfig) select cast(n as text), ${vehicleId}, '2S;2S;4D;4D;' from numbers`.execute(
    database,
  )
  await sql`${numbers(jobs * 20)} insert into workitems (jobid, wheelposition, workitemtypeid, isparent, completeddate, treaddepthouter)
    select cast(n % ${jobs} + 1 as text), char(65 + n / ${jobs} % 4) || (n % 2 + 1), 1, 'true', 1, 8 from numbers`.execute(
    database,
  )
}

/** From the tap till everything is there and the fade begins. */
const openingOf = (screen: ScreenName) =>
  median(async visit => {
    openPage(screen)
    if (!visit)
      createApp(App)
        .use(Quasar)
        .mount(document.body.appendChild(document.createElement('div')))
    await nextTick()
    while (!document.querySelector('#all.shown')) await new Promise(requestAnimationFrame)
    if (page.value.screen !== screen) throw new Error(`${screen} did not open`)
  })

async function bench(user: string, password: string) {
  const opening = await time(() => openDatabase(() => worker))
  const creating = await time(SetupDatabase)
  device.set('connectionstring', `${location.origin}/api`)
  session.set('sessiontoken', await AuthenticateLogin(user, password, 'bench', ''))

  const vehicles = await watched(downloadVehicles)
  const catalogue = await watched(downloadCatalogue)
  const { vrm } = await database
    .selectFrom('cache_vehicledata')
    .select('vrm')
    .offset(70_000)
    .limit(1)
    .executeTakeFirstOrThrow()
  const lookup = await time(() => GetVehicleByRegOrFleetCode(vrm!, true))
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
  session.set('currentjobid', '250')
  const jobScreen = await openingOf('job-main')
  session.set('currentwheelpos', 'A1')
  const wheelScreen = await openingOf('wheelposition')
  const brand = await time(() => searchBrands('or'))
  const size = await time(() => searchSizes('22', 1))
  return {
    'opening the database': ms(opening),
    'creating its tables': ms(creating),
    'first download of 100,000 vehicles with their axles, against bare SQLite': against(
      vehicles,
      await bare({ cache_vehicledata: [1], cache_vehicleaxledata: [] }),
    ),
    'first download of the tyre catalogue, against bare SQLite': against(
      catalogue,
      await bare({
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
window.bench = bench
