/*
 * Keeps two dates for each reference list in `cache_lastupdated`, along with the list's display
 * names in six columns. One map of table names drives it: the keys become the rows and the
 * permitted arguments, the texts fill the name columns. The rows have to be added first, because
 * the translations and the date writers are plain updates, which leave a missing row missing.
 */
import { SqliteBatchTransaction } from './batches'
import { database, type Queries } from './connection'
import { failure } from './log'
import { all, one, run } from './query'

/**
 * A text reaches its column by position alone, so this order must match that of the arrays in
 * `datedTables`. Place 4 is `displayname_se`, for which the fleet list has 'flotta uppgifter'.
 */
const nameColumns = [
  'displayname',
  'displayname_de',
  'displayname_es',
  'displayname_fr',
  'displayname_se',
  'displayname_it',
] as const

/**
 * The marks follow the column order after the plain name: 'OTC Links' fills `displayname`, 'OTC
 * Links (GER)' fills `displayname_de`, and so on to 'OTC Links (IT)'.
 */
const untranslated = (name: string) => [name, ...['GER', 'ESP', 'FR', 'SE', 'IT'].map(mark => `${name} (${mark})`)]

/** The reference lists that keep a date, with their names in the order of the columns above. */
const datedTables = {
  cache_fleetdata: [
    'Fleet Data',
    'Flottendaten',
    'Datos de la flota',
    'Données de la flotte',
    'flotta uppgifter',
    'Dati del flotta',
  ],
  cache_vehicledata: [
    'Vehicle Data',
    'Fahrzeugdaten',
    'Datos del vehículo',
    'Données du véhicule',
    'fordonsdata',
    'Dati del veicolo',
  ],
  cache_vehicleaxledata: [
    'Vehicle Data',
    'Fahrzeugdaten',
    'Datos del vehículo',
    'Données du véhicule',
    'fordonsdata',
    'Dati del veicolo',
  ],
  cache_tyrebranddata: [
    'Tyre Brand Data',
    'Reifenmarkendaten',
    'Datos de la marca de los neumáticos',
    'Données de la marque de pneu',
    'Däck varumärke uppgifter',
    'Dati del marca di pneumatici',
  ],
  cache_tyrepatterndata: [
    'Tyre Pattern Data',
    'Reifenmusterdaten',
    'Datos del patrón del neumático',
    'Données sur les modèles de pneu',
    'Däck mönsterdata',
    'Dati del modello di pneumatici',
  ],
  cache_tyresizedata: [
    'Tyre Size Data',
    'Reifengrößenangaben',
    'Datos del tamaño del neumático',
    'Données sur la taille des pneus',
    'Däckstorlek Data',
    'Dati dimensioni dei pneumatici',
  ],
  cache_workitemtypes: [
    'Work Item Types',
    'Work-Item-Typen',
    'Tipos de artículos de trabajo',
    'Types d%27objets de travail',
    'Arbets Objekttyper',
    'Elementi di lavoro',
  ],
  cache_casingdestinations: [
    'Casing Destinations',
    'Gehäuse-Destinationen',
    'Destinos de la envoltura',
    'Destinations de carcasse',
    'stomdestinationer',
    'Destinazione telaio',
  ],
  cache_policydetails: untranslated('Policy Details'),
  cache_otclinks: untranslated('OTC Links'),
  cache_policyfleetlinks: untranslated('Policy Fleet Links'),
}

export type DatedTable = keyof typeof datedTables

/**
 * The rows carry just the name. One that would break a uniqueness constraint is skipped rather
 * than replaced, so dates that it already holds survive.
 */
export async function addDatingRows(on: Queries) {
  const rows = Object.keys(datedTables).map(name => ({ name }))
  await on.insertInto('cache_lastupdated').orIgnore().values(rows).execute()
}

export async function UpdateTableNameTranslations(on: Queries = database) {
  await all(
    on.selectFrom('cache_lastupdated').select('name'),
    failure('UpdateTableNameTranslations', 'Failed to read table names from cache_lastupdated table', 203),
  )
  // Builds one update per table and hands them over as a single batch. For `cache_tyresizedata`,
  // place 1 sets `displayname_de` to 'Reifengrößenangaben'.
  await SqliteBatchTransaction(
    Object.entries(datedTables).map(([table, texts]) =>
      database
        .updateTable('cache_lastupdated')
        .set(Object.fromEntries(nameColumns.map((column, place) => [column, texts[place]])))
        .where('name', '=', table)
        .compile(),
    ),
    on,
  )
}

type DateColumn = 'lastupdated' | 'lastDeleted'

/**
 * Gives the date in milliseconds, or 0, which asks the server for everything. A date in the future was written while
 * the device's clock was wrong, so nobody knows what has changed since: that gives 0 too.
 */
const dateReader =
  (column: DateColumn, location: string, subject: string) =>
  async (table: DatedTable, completeRefresh = false, on: Queries = database): Promise<number> => {
    // A complete refresh answers before the query and leaves the stored date as it is.
    if (completeRefresh) return 0
    const row = await one(
      on.selectFrom('cache_lastupdated').select(`${column} as date`).where('name', '=', table),
      failure(location, `Failed to get ${subject} date for ${table} table`, 203),
    )
    // A missing row and a null date both become 0, and a fraction is cut off. With the clock at
    // 1000, a stored 1000 is returned and 1001 gives 0.
    const date = Math.trunc(Number(row?.date ?? 0))
    return date > Date.now() ? 0 : date
  }

/**
 * Stores the date unchecked, even one in the future; it is the reader that turns such a date into
 * 0.
 */
const dateWriter =
  (column: DateColumn, location: string, subject: string) =>
  (newDate: number, table: DatedTable, on: Queries = database) =>
    run(
      on
        .updateTable('cache_lastupdated')
        .set({ [column]: newDate })
        .where('name', '=', table),
      failure(location, `Failed to updated ${subject} date for ${table} table`, 203),
    )

export const UpdateCache_GetLastUpdatedDate = dateReader('lastupdated', 'UpdateCache_GetLastUpdated', 'last updated')
export const UpdateCache_UpdateLastUpdatedDate = dateWriter(
  'lastupdated',
  'UpdateCache_UpdateLastUpdatedDate',
  'last updated',
)
export const UpdateCache_GetLastDeletedDate = dateReader(
  'lastDeleted',
  'UpdateCache_GetLastDeletedDate',
  'last deleted',
)
export const UpdateCache_UpdateLastDeletedDate = dateWriter(
  'lastDeleted',
  'UpdateCache_UpdateLastDeletedDate',
  'last deleted',
)
