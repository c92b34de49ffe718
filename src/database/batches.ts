import { sql, type CompiledQuery } from 'kysely'
import { database, transaction, type Queries } from './connection'
import { failure, logFailure, statementText } from './log'
import { presentRows } from './presentIds'
import { progress } from './progress'
import { schema, type TableName } from './schema/schema'

const rowsPerStatement = 499

interface Progress {
  label: string
  total: number
  /** The count to begin with. */
  count?: number
  /** How many of the first statements store no rows: they don't count. */
  rowless?: number
}

async function runBatch(
  statements: Iterable<CompiledQuery>,
  location: string,
  on: Queries,
  afterStatement: (position: number) => void,
) {
  await transaction(async tx => {
    let position = 0
    for (const query of statements) {
      try {
        await tx.executeQuery(query)
      } catch (error) {
        const details = `Failed transaction ${position}|   Query: ${statementText(error)}`
        throw logFailure(error, { ...failure(location, 'Batch transaction query failed', 201), details: () => details })
      }
      afterStatement(position++)
    }
  }, on)
}

/** Runs all of the statements in one transaction, or none. */
export const SqliteBatchTransaction = (statements: Iterable<CompiledQuery>, on: Queries = database) =>
  runBatch(statements, 'SqliteBatchTransaction', on, () => {})

/** Does the same, and shows after each statement how many rows are stored. */
export async function SqliteNewBatchTransaction(
  statements: Iterable<CompiledQuery>,
  { label, total, count = 0, rowless = 0 }: Progress,
  on: Queries = database,
) {
  await runBatch(statements, 'SqliteNewBatchTransaction', on, position => {
    progress.value = `${label}${count}/${total}`
    if (position >= rowless) count += rowsPerStatement
  })
}

export function* inGroups<Item>(items: readonly Item[], size = rowsPerStatement): Generator<readonly Item[]> {
  for (let from = 0; from < items.length; from += size) yield items.slice(from, from + size)
}

type Verb = 'insert' | 'insert or replace'
type Columns<Name extends TableName> = readonly (keyof (typeof schema)[Name]['columns'] & string)[]
type Rows = readonly (readonly (string | number | null)[])[]

/**
 * Gives the function that makes one insert of many rows. The rows go as a single JSON parameter: SQLite limits how many
 * there can be.
 */
export function inserter<Name extends TableName>(
  verb: Verb,
  table: Name,
  columns: Columns<Name>,
): (rows: Rows) => CompiledQuery {
  const names = sql.join(columns.map(column => sql.ref(column)))
  const values = sql.join(columns.map((_, place) => sql`value->>${sql.lit(place)}`))
  // Without `jsonb` the text of each row would be parsed again for every column.
  const insert = sql`${sql.raw(verb)} into ${sql.table(table)} (${names})
    with list as materialized (select jsonb(value) as value from json_each(${'[]'})) select ${values} from list`.compile(
    database,
  )
  return rows => ({
    ...insert,
    /** Read only as the statement runs, since ids can be replaced while it waits for its turn. */
    get parameters() {
      return [JSON.stringify(presentRows(table, columns, rows))]
    },
  })
}

export const insertRows = <Name extends TableName>(
  verb: Verb,
  table: Name,
  columns: Columns<Name>,
  rows: Rows,
): CompiledQuery[] => Array.from(inGroups(rows), inserter(verb, table, columns))
