import { sql } from 'kysely'
import { database } from '@/database/connection'
import { WorkClass } from '@/database/kinds'
import { failure, timedFailure } from '@/database/log'
import { all, allDecoded, type Choice } from '@/database/query'
import {
  GetFollowUpWorkOptions,
  GetTabletDamageReasons,
  GetTabletExtensionTypes,
  GetTabletRepairTypes,
  GetTabletTyreConditions,
  GetWorkPriorities,
} from '@/reference/choices'
import { GetWorkItemTypes } from '@/reference/descriptions'
import { GetCommonTyreDropdownValues } from '@/reference/favourites'

const choices = <Row>(rows: readonly Row[], id: keyof Row, text: keyof Row): Choice[] =>
  rows.map(row => ({ value: row[id] as Choice['value'], text: String(row[text] ?? '') }))

const described = async (table: 'cache_tyreremovalreasons' | 'cache_casingdestinations', told: string) =>
  choices(
    await allDecoded(
      database
        .selectFrom(table)
        .select(['id', 'description'])
        .orderBy(sql`rowid`),
      failure('SetupSelectDropdowns', `Failed to read ${told}`, 203, 'wheelposition'),
    ),
    'id',
    'description',
  )

/** Where the work can go to: wheels at which the job has none. */
async function freeWheels(jobId: string, wheelPositions: readonly string[]): Promise<string[]> {
  const used = await all(
    database.selectFrom('workitems').select('wheelposition').distinct().where('jobid', '=', jobId),
    timedFailure('SetupWheelPositionOverrideDropdown', `Failed to read the wheels in use of job ${jobId}`),
  )
  return wheelPositions.filter(wheel => !used.some(({ wheelposition }) => wheelposition === wheel))
}

const wheelChoices = (wheels: readonly string[]): Choice[] =>
  wheels.toSorted().map(wheel => ({ value: wheel, text: wheel }))

/** What the drop-downs of the form offer, by the key of their field, and the goods and services that can be ticked. */
export async function readLists(jobId: string, wheelPositions: readonly string[]) {
  const types = [...(await GetWorkItemTypes()).values()]
  const ofClass = (wanted: number) =>
    choices(
      types.filter(({ classificationid }) => classificationid === wanted),
      'id',
      'description',
    )
  const byText = (list: Choice[]) =>
    list.toSorted((one, other) => (one.text < other.text ? -1 : one.text > other.text ? 1 : 0))
  const removalReasons = await described('cache_tyreremovalreasons', 'the removal reasons')
  const damageReasons = choices(await GetTabletDamageReasons(), 'id', 'damageReason')
  const { brands, sizes } = await GetCommonTyreDropdownValues()
  return {
    goods: byText(ofClass(WorkClass.Goods)),
    services: byText(ofClass(WorkClass.Services)),
    offered: {
      wheelpositionoverride: wheelChoices(await freeWheels(jobId, wheelPositions)),
      worktype: ofClass(WorkClass.Work),
      swapfromposition: wheelChoices(wheelPositions),
      tyreremovalreason: removalReasons,
      casingdestination: await described('cache_casingdestinations', 'the casing destinations'),
      /** Before anything is searched. */
      brand: choices(brands ?? [], 'brandId', 'brandName'),
      size: choices(sizes ?? [], 'sizeId', 'sizeName'),
      extensiontype: choices(await GetTabletExtensionTypes(), 'extensionTypeId', 'extensionType'),
      worktodo: choices(await GetFollowUpWorkOptions(), 'id', 'followUpWork'),
      tyrecondition: choices(await GetTabletTyreConditions(), 'id', 'conditionText'),
      repairreason: damageReasons,
      removalreason: damageReasons,
      workpriority: choices(await GetWorkPriorities(), 'id', 'priority'),
      repairtype: choices(await GetTabletRepairTypes(), 'id', 'repairType'),
    } satisfies Record<string, Choice[]>,
  }
}

export type Lists = Awaited<ReturnType<typeof readLists>>
