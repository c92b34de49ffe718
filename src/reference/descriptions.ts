import { device, session } from '@/device/stores'
import { insertRows } from '@/database/batches'
import { database, type Queries } from '@/database/connection'
import { UpdateCache_UpdateLastUpdatedDate } from '@/database/dating'
import { failure, logFailure, message } from '@/database/log'
import { allDecoded, oneDecoded } from '@/database/query'
import { requiredId, rowsForReplacement, storeRows, type List } from '@/database/rows'
import { GetTabletSetting } from '@/database/settings'
import { decodeText, encodeText, orEmpty, wholeNumber, type Id } from '@/database/text'
import { SignedOut } from '@/server/failures'
import {
  CacheDataPull_CasingDestinations,
  CacheDataPull_TyreRemovalReasons,
  CacheDataPull_WorkItemTypes,
  type CasingDestination,
  type Described,
  type RemovalReason,
  type WorkItemType,
} from '@/server/pulls'

/** The columns and fields with a translated description end with these. */
const suffixes = { german: '_de', spanish: '_es', french: '_fr', swedish: '_se', italian: '_it' } as const
export type Suffix = (typeof suffixes)[keyof typeof suffixes] | ''

export async function chosenSuffix(on: Queries = database): Promise<Suffix> {
  const language = await GetTabletSetting('language', on)
  return language !== null && Object.hasOwn(suffixes, language) ? suffixes[language as keyof typeof suffixes] : ''
}

/**
 * Falls back to the plain description where the language has none. Only the French texts are stored with encoded
 * apostrophes.
 */
function describe(record: Described, suffix: Suffix) {
  const text = orEmpty(record[`Description${suffix}`]) || orEmpty(record.Description)
  return suffix === '_fr' ? text.replaceAll("'", '%27') : text
}

/** Gives the names in all languages, one to a line. */
const namesOf = (record: Described) =>
  encodeText(
    (['', ...Object.values(suffixes)] as const).map(suffix => orEmpty(record[`Description${suffix}`])).join('\n'),
  )

type DescribedTable = 'cache_workitemtypes' | 'cache_tyreremovalreasons' | 'cache_casingdestinations'

interface DescribedList<Name extends DescribedTable, Record> extends Omit<List<Name, Record>, 'row'> {
  location: string
  subject: string
  pull: () => Promise<Record[]>
  row: (record: Record, description: string) => (string | number | null)[]
}

/** Gives the operation that downloads a whole list and stores it in the chosen language. */
const describedWriter =
  <Name extends DescribedTable, Record extends Described>({
    table,
    columns,
    row,
    location,
    subject,
    pull,
  }: DescribedList<Name, Record>) =>
  async () => {
    const records = await pull()
    if (!records.length) return
    const suffix = await chosenSuffix()
    const rows = rowsForReplacement(records, record => row(record, describe(record, suffix)), location)
    await storeRows(
      insertRows('insert or replace', table, columns, rows),
      failure(location, `Failed to update ${subject}`, 201),
    )
    if (table !== 'cache_tyreremovalreasons') await UpdateCache_UpdateLastUpdatedDate(Date.now(), table)
  }

export const UpdateCache_WorkItemTypes = describedWriter({
  location: 'UpdateCache_WorkItemTypes',
  subject: 'work item type cache',
  pull: CacheDataPull_WorkItemTypes,
  table: 'cache_workitemtypes',
  columns: ['id', 'description', 'classificationid'],
  row: (type: WorkItemType, description) => [requiredId(type.WorkTypeId), description, type.ClassificationId ?? null],
})

export const UpdateCache_TyreRemovalReasons = describedWriter({
  location: 'UpdateCache_TyreRemovalReasons',
  subject: 'tyre removal reasons',
  pull: CacheDataPull_TyreRemovalReasons,
  table: 'cache_tyreremovalreasons',
  columns: ['id', 'description', 'names'],
  row: (reason: RemovalReason, description) => [requiredId(reason.RemovalReasonIndexId), description, namesOf(reason)],
})

export const UpdateCache_CasingDestinations = describedWriter({
  location: 'UpdateCache_CasingDestinations',
  subject: 'cached casing destinations',
  pull: CacheDataPull_CasingDestinations,
  table: 'cache_casingdestinations',
  columns: ['id', 'description'],
  row: (destination: CasingDestination, description) => [requiredId(destination.CasingDestinationId), description],
})

/**
 * Fetches the lists that are stored in a single language, after a change of it. Without the server they stay in the
 * earlier one, and only the log says so. Until all are there the session keeps the language that they need, so that a
 * page that was reloaded meanwhile can fetch them again.
 */
export async function translateLists() {
  const language = device.get('CurrentLanguage') ?? ''
  session.set('untranslatedLists', language)
  let isComplete = true
  for (const update of [UpdateCache_WorkItemTypes, UpdateCache_CasingDestinations, UpdateCache_TyreRemovalReasons]) {
    try {
      await update()
    } catch (error) {
      if (error instanceof SignedOut) return
      logFailure(error, failure('translateLists', message(error), 100, 'settings'))
      isComplete = false
    }
  }
  if (isComplete && session.get('untranslatedLists') === language) session.remove('untranslatedLists')
}

/** Gives all types by their ids. */
export async function GetWorkItemTypes(on: Queries = database) {
  const types = await allDecoded(
    on.selectFrom('cache_workitemtypes').selectAll(),
    failure('GetWorkItemTypes', 'Failed to read work item types', 203),
  )
  return new Map(types.map(type => [type.id, type]))
}

export async function GetRemovalReasonDescription_ForReasonId(reasonId: Id, on: Queries = database): Promise<string> {
  const row = await oneDecoded(
    on.selectFrom('cache_tyreremovalreasons').select('description').where('id', '=', wholeNumber(reasonId)),
    failure(
      'GetRemovalReasonDescription_ForReasonId',
      `Failed to read restriction for removal reason ${reasonId}`,
      203,
    ),
  )
  return row?.description ?? ''
}

/** The server names a reason by its text, in whichever language it was entered. */
export async function GetTyreRemovalReasonId_ForDescription(
  description: string | null | undefined,
  on: Queries = database,
): Promise<number | null> {
  const wanted = decodeText(orEmpty(description))
  if (!wanted) return null
  const reasons = await allDecoded(
    on.selectFrom('cache_tyreremovalreasons').selectAll(),
    failure('GetTyreRemovalReasonId_ForDescription', 'Failed to determine Id of tyre removal reason', 203),
  )
  // The chosen language comes first: another one can have the same word for a different reason.
  const reason =
    reasons.find(reason => reason.description === wanted) ??
    reasons.find(({ names }) => names?.split('\n').includes(wanted))
  return reason?.id ?? null
}
