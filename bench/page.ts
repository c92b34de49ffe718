import { insertRows, SqliteNewBatchTransaction } from '@/database/batches'
import { database } from '@/database/connection'
import { SetupDatabase } from '@/database/creation'
import { openDatabase } from '@/database/open'
import type { TableName } from '@/database/schema/schema'
import { device, session } from '@/device/stores'
import { UpdateCache_TyreBrandData, UpdateCache_TyrePatternData, UpdateCache_TyreSizeData } from '@/reference/catalogue'
import { CreateIndex_VehicleVRM } from '@/reference/maintenance'
import { UpdateCache_OtcTyreLinks } from '@/reference/products'
import { GetOtcTyreLinks } from '@/server/pulls'
import { AuthenticateLogin } from '@/server/session'
import { CacheChunkDataPull_Vehicles } from '@/server/vehicles'

const worker = new Worker(new URL('./worker.ts', import.meta.url), { type: 'module' })
const ms = (value: number) => `${value < 10 ? value.toFixed(1) : Math.round(value)} ms`

/** What went to waiting for the server, which no writing can shorten. */
let waited = 0
const ask = fetch
window.fetch = async (...call) => {
  const started = performance.now()
  const answer = await ask(...call)
  const text = await answer.text()
  waited += performance.now() - started
  return new Response(text, answer)
}

async function time(work: () => Promise<unknown>) {
  const started = performance.now()
  waited = 0
  await work()
  return performance.now() - started - waited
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

const against = (own: number, alone: number) => `${(own / alone).toFixed(2)} (${ms(own)} / ${ms(alone)})`

async function downloadVehicles() {
  const vehicles = await CacheChunkDataPull_Vehicles('')
  const columns = ['id', 'vrm', 'make', 'fleetid', 'companyid', 'companyname', 'fleetnumber', 'istrailer', 'osvaxleconfig', 'locationid', 'lastinspected'] as const
  const rows = vehicles.map(vehicle => [
    String(vehicle.VehicleId), vehicle.RegistrationNumber, vehicle.Make, vehicle.FleetId, vehicle.CompanyId, vehicle.CompanyName,
    vehicle.FleetNumber, String(vehicle.IsTrailer), vehicle.OsvAxleConfig, vehicle.LocationId, vehicle.LastInspectedDate,
  ])
  await SqliteNewBatchTransaction(insertRows('insert or replace', 'cache_vehicledata', columns, rows), { label: '', total: rows.length })
  await CreateIndex_VehicleVRM()
}

async function downloadCatalogue() {
  await UpdateCache_TyreSizeData(0, false)
  await UpdateCache_TyreBrandData(0, false)
  await UpdateCache_TyrePatternData(0, false)
  await UpdateCache_OtcTyreLinks(await GetOtcTyreLinks(0))
}

async function bench(user: string, password: string) {
  const opening = await time(() => openDatabase(() => worker))
  const creating = await time(SetupDatabase)
  device.set('connectionstring', `${location.origin}/api`)
  session.set('sessiontoken', await AuthenticateLogin(user, password, 'bench', ''))

  const vehicles = await time(downloadVehicles)
  const catalogue = await time(downloadCatalogue)
  const { vrm } = await database.selectFrom('cache_vehicledata').select('vrm').offset(70_000).limit(1).executeTakeFirstOrThrow()
  const lookup = await time(() => database.selectFrom('cache_vehicledata').selectAll().where('vrm', '=', vrm).execute())
  return {
    'opening the database': ms(opening),
    'creating its tables': ms(creating),
    'first download of 100,000 vehicles, against bare SQLite': against(vehicles, await bare({ cache_vehicledata: [1] })),
    'first download of the tyre catalogue, against bare SQLite':
      against(catalogue, await bare({ cache_tyresizedata: [1, 2], cache_tyrebranddata: [1], cache_tyrepatterndata: [3], cache_otclinks: [] })),
    'a vehicle by its registration, of 100,000': ms(lookup),
  }
}

declare global {
  interface Window {
    bench: typeof bench
  }
}
window.bench = bench
