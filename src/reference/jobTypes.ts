/*
 * Stores the job types of the server in cache_jobtypes, with fixed names in five further
 * languages, and reads them back for display. CacheJobTypes downloads, adds the translations by id
 * and writes; GetJobTypeDisplayName_All reads the rows, asks once for the language suffix and lets
 * nameOf pick a name for each. A type without a translation is stored with empty texts, which
 * nameOf passes over in favour of the server's description.
 */
import { insertRows } from '@/database/batches'
import { database, type Queries } from '@/database/connection'
import { failure } from '@/database/log'
import { allDecoded } from '@/database/query'
import { textAsSent, requiredId, rowsOf, storeRows } from '@/database/rows'
import { orEmpty } from '@/database/text'
import { CacheDataPull_JobTypes } from '@/server/pulls'
import { chosenSuffix, type Suffix } from './descriptions'

/**
 * The order of the languages here, de, es, fr, se, it, must match that within each list of
 * translations, as rows are joined to columns by position.
 */
const columns = [
  'id',
  'description',
  'description_de',
  'description_es',
  'description_fr',
  'description_se',
  'description_it',
] as const

/** The server has the names only in English. */
const translations: Record<number, readonly string[]> = {
  0: ['Unbekannt', 'Desconocido', 'Inconnu', 'Okänd', 'Sconosciuto'],
  1: ['Panne', 'Avería', 'Panne', 'Haveri', 'Guasto/panne'],
  2: ['Geplante Arbeit', 'Trabajo programado', 'Travaux programmés', 'Planerat arbete', 'Lavoro pianificato'],
  3: ['Nur Lieferung', 'Sólo suministro', 'Fourniture seulement', 'Endast leverans', 'Solo fornitura'],
  4: ['Flottenaudit', 'Auditoría de flotas', 'Audit de flotte', 'Fleet revision', 'Audit della flotta'],
  5: [
    'Flotteninspektion',
    'Inspección de flota',
    'Inspection de la flotte',
    'Fleet inspektion',
    'Ispezione della flotta',
  ],
  6: Array(5).fill('null') as string[],
}
const untranslated = Array(5).fill('') as string[]

/**
 * Gives seven values, one for each column. An id that has no translation, such as 8 with 'Other',
 * becomes [8, 'Other', '', '', '', '', ''].
 */
const rowOf = (type: number, description: string) => [type, description, ...(translations[type] ?? untranslated)]

/** Types that the server no longer sends stay. */
export async function CacheJobTypes() {
  // Type 0 is dropped because a fixed 'Unknown' row is written for it below. Under 'insert or
  // replace' a row 0 from the server would come later and overwrite that one.
  const types = (await CacheDataPull_JobTypes()).filter(({ JobTypeId }) => JobTypeId !== 0)
  const rows = rowsOf(
    types,
    ({ JobTypeId, Description }) => rowOf(requiredId(JobTypeId), textAsSent(Description)),
    'CacheJobTypes',
  )
  await storeRows(
    insertRows('insert or replace', 'cache_jobtypes', columns, [rowOf(0, 'Unknown'), ...rows]),
    failure('CacheJobTypes', 'Failed to cache job types', 201, 'index'),
  )
}

/** Falls back to the server's name where the language has none. */
export const nameOf = (type: { [Column in `description${Suffix}`]: string | null }, suffix: Suffix) =>
  orEmpty(type[`description${suffix}`]) || orEmpty(type.description)

/** Gives the names of all job types by their ids. */
export async function GetJobTypeDisplayName_All(on: Queries = database): Promise<Map<number, string>> {
  const types = await allDecoded(
    on.selectFrom('cache_jobtypes').selectAll().orderBy('id'),
    failure('GetJobTypeDisplayName_All', 'Failed to get all job type descriptons', 203),
  )
  const suffix = await chosenSuffix(on)
  return new Map(types.map(type => [type.id, nameOf(type, suffix)]))
}
