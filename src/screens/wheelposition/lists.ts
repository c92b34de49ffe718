/*
 * Reads everything that the drop-downs and tick lists of the wheel form offer, once each time a
 * wheel is opened. Rows from the database and the reference modules are all brought into the same
 * shape of value and text, and wheel names serve as both. `openWheel` calls `readLists` first,
 * because the visit takes its goods and services from the result. The stock lines of casings are
 * not read here, since they depend on the size of the tyre.
 */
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
import type { KeyOfKind } from './fields'

/**
 * The id is passed on as it is, without conversion. A missing text becomes an empty one, so { id:
 * 7, description: null } gives { value: 7, text: '' }.
 */
const toChoices = <Row>(rows: readonly Row[], id: keyof Row, text: keyof Row): Choice[] =>
  rows.map(row => ({ value: row[id] as Choice['value'], text: String(row[text] ?? '') }))

async function readDescriptions(table: 'cache_tyreremovalreasons' | 'cache_casingdestinations', subject: string) {
  // The rows keep the order of their row ids and are not sorted by text.
  const rows = await allDecoded(
    database
      .selectFrom(table)
      .select(['id', 'description'])
      .orderBy(sql`rowid`),
    failure('SetupSelectDropdowns', `Failed to read ${subject}`, 203, 'wheelposition'),
  )
  return toChoices(rows, 'id', 'description')
}

/** Finds the wheels at which the job has no work yet. Work can be moved to one of these. */
async function findFreeWheels(jobId: string, wheelPositions: readonly string[]): Promise<string[]> {
  const used = await all(
    database.selectFrom('workitems').select('wheelposition').distinct().where('jobid', '=', jobId),
    timedFailure('SetupWheelPositionOverrideDropdown', `Failed to read the wheels in use of job ${jobId}`),
  )
  // With wheels A, B and C and work stored at B, this gives A and C. The open wheel is left out
  // too once it has stored work.
  return wheelPositions.filter(wheel => !used.some(({ wheelposition }) => wheelposition === wheel))
}

/**
 * Sorts a copy, because `openWheel` passes the vehicle's own list, whose order also decides which
 * wheel is previous and next. The names are compared as text, so "10" comes before "2".
 */
const wheelChoices = (wheels: readonly string[]): Choice[] =>
  wheels.toSorted().map(wheel => ({ value: wheel, text: wheel }))

/**
 * Compares character codes and not the rules of a language, so capitals come before small letters.
 * Equal texts keep their order.
 */
function sortByText(list: readonly Choice[]): Choice[] {
  return list.toSorted((one, other) => {
    if (one.text === other.text) return 0
    return one.text < other.text ? -1 : 1
  })
}

/** The stock lines of casings are read for the size of the tyre. */
type OfferedKey = Exclude<KeyOfKind<'list' | 'wheel' | 'several'>, 'casingstockid'> | 'brand' | 'size'

/** Reads what the drop-downs offer, by the key of their field, and the goods and services that can be ticked. */
export async function readLists(jobId: string, wheelPositions: readonly string[]) {
  // Read once and then split by class into goods, services and types of work.
  const types = [...(await GetWorkItemTypes()).values()]
  const typesOfClass = (workClass: number) => {
    const ofClass = types.filter(({ classificationid }) => classificationid === workClass)
    return toChoices(ofClass, 'id', 'description')
  }
  const removalReasons = await readDescriptions('cache_tyreremovalreasons', 'the removal reasons')
  // One list serves both the repair reason and the removal reason.
  const damageReasons = toChoices(await GetTabletDamageReasons(), 'id', 'damageReason')
  const { brands, sizes } = await GetCommonTyreDropdownValues()
  // Goods and services are sorted by text, while the types of work keep the order in which they
  // were read. The `satisfies` check makes a drop-down without a list fail to compile.
  return {
    goods: sortByText(typesOfClass(WorkClass.Goods)),
    services: sortByText(typesOfClass(WorkClass.Services)),
    offered: {
      wheelpositionoverride: wheelChoices(await findFreeWheels(jobId, wheelPositions)),
      worktype: typesOfClass(WorkClass.Work),
      swapfromposition: wheelChoices(wheelPositions),
      tyreremovalreason: removalReasons,
      casingdestination: await readDescriptions('cache_casingdestinations', 'the casing destinations'),
      /** The company's most common brands and sizes, which show before anything is searched. */
      brand: toChoices(brands ?? [], 'brandId', 'brandName'),
      size: toChoices(sizes ?? [], 'sizeId', 'sizeName'),
      extensiontype: toChoices(await GetTabletExtensionTypes(), 'extensionTypeId', 'extensionType'),
      worktodo: toChoices(await GetFollowUpWorkOptions(), 'id', 'followUpWork'),
      tyrecondition: toChoices(await GetTabletTyreConditions(), 'id', 'conditionText'),
      repairreason: damageReasons,
      removalreason: damageReasons,
      workpriority: toChoices(await GetWorkPriorities(), 'id', 'priority'),
      repairtype: toChoices(await GetTabletRepairTypes(), 'id', 'repairType'),
    } satisfies Record<OfferedKey, Choice[]>,
  }
}

/**
 * Follows what `readLists` returns, so a change of that object reaches `readVisit` through this
 * type.
 */
export type Lists = Awaited<ReturnType<typeof readLists>>
