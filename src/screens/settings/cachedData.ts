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
  /** Fetches whole lists in the place of the stored ones, and not only what has changed. */
  isComplete: boolean
  showProgress: (text: TextKey) => void
}

interface Step {
  table: DatedTable
  /** What the fitter reads while it runs. */
  progressText: TextKey
  /** Names the list in the message of a failure. Without it the list's full name stands there. */
  shortName?: TextKey
  update: (refresh: Refresh) => Promise<unknown>
}

/** Gives the update of a list of which the server can send only what has changed since the last one. */
const updateSinceLast =
  (table: DatedTable, update: (since: number, completeRefresh: boolean) => Promise<void>) =>
  async ({ isComplete }: Refresh) =>
    update(await UpdateCache_GetLastUpdatedDate(table, isComplete), isComplete)

const updateFleets = updateSinceLast('cache_fleetdata', UpdateCachedFleets)

/** The axles come with the vehicles and are stored in the same transaction. */
const updateVehicles = ({ isComplete, showProgress }: Refresh) =>
  UpdateCache_VehicleData({ count: '', downloaded: '', processing: '' }, async (axles, tx) => {
    if (!axles.length) return
    showProgress('modal_cacheddata.progress_cacheaxles')
    await UpdateCache_VehicleAxleData(axles, isComplete, tx)
  })

const steps: readonly Step[] = [
  {
    table: 'cache_fleetdata',
    progressText: 'modal_cacheddata.progress_cachefleets',
    shortName: 'modal_cacheddata.datatype_fleet',
    async update(refresh) {
      await RemoveDeactivatedFleets()
      await updateFleets(refresh)
    },
  },
  {
    table: 'cache_vehicledata',
    progressText: 'modal_cacheddata.progress_cachevehicles',
    shortName: 'modal_cacheddata.datatype_vehicle',
    update: updateVehicles,
  },
  {
    table: 'cache_tyrebranddata',
    progressText: 'modal_cacheddata.progress_tyrebrands',
    shortName: 'modal_cacheddata.datatype_tyrebrand',
    update: updateSinceLast('cache_tyrebranddata', UpdateCache_TyreBrandData),
  },
  {
    table: 'cache_tyrepatterndata',
    progressText: 'modal_cacheddata.progress_tyrepatterns',
    shortName: 'modal_cacheddata.datatype_tyrepattern',
    update: updateSinceLast('cache_tyrepatterndata', UpdateCache_TyrePatternData),
  },
  {
    table: 'cache_tyresizedata',
    progressText: 'modal_cacheddata.progress_tyresizes',
    shortName: 'modal_cacheddata.datatype_tyresize',
    update: updateSinceLast('cache_tyresizedata', UpdateCache_TyreSizeData),
  },
  {
    table: 'cache_workitemtypes',
    progressText: 'modal_cacheddata.progress_workitemtypes',
    update: UpdateCache_WorkItemTypes,
  },
  {
    table: 'cache_casingdestinations',
    progressText: 'modal_cacheddata.progress_casingdestinations',
    update: UpdateCache_CasingDestinations,
  },
]

export interface CachedList {
  table: string
  name: string
  /** Null means that the list was never stored. */
  lastUpdated: string | null
  canUpdate: boolean
}

/** The axles have no line of their own, as they are updated with the vehicles. */
export async function readCachedLists(): Promise<CachedList[]> {
  const nameColumn = `displayname${await chosenSuffix()}` as const
  const rows = await allDecoded(
    database
      .selectFrom('cache_lastupdated')
      .select(['name as table', 'lastupdated', `${nameColumn} as displayName`])
      .where('name', '!=', 'cache_vehicleaxledata'),
    failure('InitCachedDataModal', 'Failed to read cached data details', 100, 'settings'),
  )
  return rows.map(({ table, displayName, lastupdated }) => ({
    table: table!,
    name: displayName ?? table!,
    lastUpdated: lastupdated === null ? null : String(GenerateDisplayDate(lastupdated)),
    canUpdate: steps.some(step => step.table === table),
  }))
}

/**
 * Brings the chosen lists up to date, one after the other, and gives those that failed. After two calls in a row
 * without an answer the rest count as failed too, since each would keep the fitter waiting. `showProgress` gets the
 * text of each step, and the place of its list among the chosen ones.
 */
export async function UpdateCachedData(
  chosenTables: ReadonlySet<string>,
  isComplete: boolean,
  showProgress: (text: TextKey, position: number) => void,
): Promise<Step[]> {
  const failed: Step[] = []
  let position = 1
  let silences = 0

  /** Gives whether it has succeeded. */
  async function runStep(step: Step): Promise<boolean> {
    if (silences === mostSilences) return false
    try {
      await step.update({ isComplete, showProgress: text => showProgress(text, position) })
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
    showProgress(step.progressText, position)
    if (!chosenTables.has(step.table)) continue
    if (!(await runStep(step))) failed.push(step)
    position++
  }
  return failed
}

/** Gives the words as a list in a sentence, such as "Fleet, Vehicle and Tyre Brand". */
export const inWords = (words: readonly string[]) =>
  [words.slice(0, -1).join(', '), words.at(-1)].filter(Boolean).join(' and ')
