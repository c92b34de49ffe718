import { isOver, logFault } from '@/components/actions'
import { database } from '@/database/connection'
import { UpdateCache_GetLastUpdatedDate, type DatedTable } from '@/database/dating'
import { failure } from '@/database/log'
import { allDecoded } from '@/database/query'
import { GenerateDisplayDate } from '@/device/clock'
import { UpdateCache_TyreBrandData, UpdateCache_TyrePatternData, UpdateCache_TyreSizeData } from '@/reference/catalogue'
import { chosenSuffix, UpdateCache_CasingDestinations, UpdateCache_WorkItemTypes } from '@/reference/descriptions'
import { RemoveDeactivatedFleets, UpdateCachedFleets } from '@/reference/fleets'
import { isSilence, mostSilences } from '@/server/failures'
import { UpdateCache_VehicleAxleData } from '@/vehicles/axles'
import { UpdateCache_VehicleData } from '@/vehicles/cache'
import type { cachedDataTexts } from './texts'

type TextKey = keyof typeof cachedDataTexts.english

interface Refresh {
  /** The lists are fetched whole, and take the place of the stored ones. */
  isComplete: boolean
  say: (text: TextKey) => void
}

interface Step {
  table: DatedTable
  /** Shown while it runs. */
  text: TextKey
  /** What a failure is told of; else the list has its name. */
  word?: TextKey
  work: (refresh: Refresh) => Promise<unknown>
}

const changed =
  (table: DatedTable, write: (since: number, completeRefresh: boolean) => Promise<void>) =>
  async ({ isComplete }: Refresh) =>
    write(await UpdateCache_GetLastUpdatedDate(table, isComplete), isComplete)

const refreshFleets = changed('cache_fleetdata', UpdateCachedFleets)

/** Vehicles and their axles are stored together. */
const refreshVehicles = ({ isComplete, say }: Refresh) =>
  UpdateCache_VehicleData({ count: '', downloaded: '', processing: '' }, async (axles, tx) => {
    if (!axles.length) return
    say('modal_cacheddata.progress_cacheaxles')
    await UpdateCache_VehicleAxleData(axles, isComplete, tx)
  })

const steps: readonly Step[] = [
  {
    table: 'cache_fleetdata',
    text: 'modal_cacheddata.progress_cachefleets',
    word: 'modal_cacheddata.datatype_fleet',
    async work(refresh) {
      await RemoveDeactivatedFleets()
      await refreshFleets(refresh)
    },
  },
  {
    table: 'cache_vehicledata',
    text: 'modal_cacheddata.progress_cachevehicles',
    word: 'modal_cacheddata.datatype_vehicle',
    work: refreshVehicles,
  },
  {
    table: 'cache_tyrebranddata',
    text: 'modal_cacheddata.progress_tyrebrands',
    word: 'modal_cacheddata.datatype_tyrebrand',
    work: changed('cache_tyrebranddata', UpdateCache_TyreBrandData),
  },
  {
    table: 'cache_tyrepatterndata',
    text: 'modal_cacheddata.progress_tyrepatterns',
    word: 'modal_cacheddata.datatype_tyrepattern',
    work: changed('cache_tyrepatterndata', UpdateCache_TyrePatternData),
  },
  {
    table: 'cache_tyresizedata',
    text: 'modal_cacheddata.progress_tyresizes',
    word: 'modal_cacheddata.datatype_tyresize',
    work: changed('cache_tyresizedata', UpdateCache_TyreSizeData),
  },
  { table: 'cache_workitemtypes', text: 'modal_cacheddata.progress_workitemtypes', work: UpdateCache_WorkItemTypes },
  {
    table: 'cache_casingdestinations',
    text: 'modal_cacheddata.progress_casingdestinations',
    work: UpdateCache_CasingDestinations,
  },
]

export interface CachedList {
  table: string
  name: string
  /** Null where it was never stored. */
  lastUpdated: string | null
  canUpdate: boolean
}

/** Vehicles stand there for their axles too. */
export async function readCachedLists(): Promise<CachedList[]> {
  const name = `displayname${await chosenSuffix()}` as const
  const rows = await allDecoded(
    database
      .selectFrom('cache_lastupdated')
      .select(['name', 'lastupdated', `${name} as text`])
      .where('name', '!=', 'cache_vehicleaxledata'),
    failure('InitCachedDataModal', 'Failed to read cached data details', 100, 'settings'),
  )
  return rows.map(({ name, text, lastupdated }) => ({
    table: name!,
    name: text ?? name!,
    lastUpdated: lastupdated === null ? null : String(GenerateDisplayDate(lastupdated)),
    canUpdate: steps.some(({ table }) => table === name),
  }))
}

/**
 * Brings the picked lists up to date, one after the other, and gives those that failed. Where the server stays silent
 * the rest fail too. It says what it does, and how many of the lists it has come to.
 */
export async function UpdateCachedData(
  picked: ReadonlySet<string>,
  isComplete: boolean,
  say: (text: TextKey, position: number) => void,
): Promise<Step[]> {
  const failed: Step[] = []
  let position = 1
  let silences = 0

  async function isDone(step: Step) {
    if (silences === mostSilences) return false
    try {
      await step.work({ isComplete, say: text => say(text, position) })
      silences = 0
      return true
    } catch (error) {
      if (isOver(error)) throw error
      logFault('settings', 'UpdateCachedData', error)
      silences = isSilence(error) ? silences + 1 : 0
      return false
    }
  }

  for (const step of steps) {
    say(step.text, position)
    if (!picked.has(step.table)) continue
    if (!(await isDone(step))) failed.push(step)
    position++
  }
  return failed
}

/** "Fleet, Vehicle and Tyre Brand" */
export const inWords = (words: readonly string[]) =>
  [words.slice(0, -1).join(', '), words.at(-1)].filter(Boolean).join(' and ')
