import { sql, type CompiledQuery } from 'kysely'
import { database, transaction, type Queries } from './connection'
import { failure, reported, statement } from './log'
import { presentRows } from './presentIds'
import { progress } from './progress'
import { schema, type TableName } from './schema/schema'

const rowsAStatement = 499

interface Progress {
  /** Shown before the count. */
  label: string
  total: number
  /** Shown after the first statement. */
  count?: number
  /** How many statements at the head of the list store no rows. */
  rowless?: number
}

async function runBatch(
  statements: Iterable<CompiledQuery>,
  location: string,
  on: Queries,
  done: (position: number) => void,
) {
  await transaction(async tx => {
    let position = 0
    for (const query of statements) {
      try {
        await tx.executeQuery(query)
      } catch (error) {
        const details = `Failed transaction ${position}|   Query: ${statement(error)}`
        throw reported(error, { ...failure(location, 'Batch transaction query failed', 201), details: () => details })
      }
      done(position++)
    }
  }, on)
}

/** All of the statements, or none. */
export const SqliteBatchTransaction = (statements: Iterable<CompiledQuery>, on: Queries = database) =>
  runBatch(statements, 'SqliteBatchTransaction', on, () => {})

/** The same, and tells after each statement how far it has come. */
export async function SqliteNewBatchTransaction(
  statements: Iterable<CompiledQuery>,
  { label, total, count = 0, rowless = 0 }: Progress,
  on: Queries = database,
) {
  await runBatch(statements, 'SqliteNewBatchTransaction', on, position => {
    progress.value = `${label}${count}/${total}`
    if (position >= rowless) count += rowsAStatement
  })
}

export function* inGroups<Item>(items: readonly Item[], size = rowsAStatement): Generator<readonly Item[]> {
  for (let from = 0; from < items.length; from += size) yield items.slice(from, from + size)
}

type Verb = 'insert' | 'insert or replace'
type Columns<Name extends TableName> = readonly (keyof (typeof schema)[Name]['columns'] & string)[]
type Rows = readonly (readonly (string | number | null)[])[]

/** Makes inserts of rows given as lists of values in the order of the columns: one JSON parameter, whatever their number. */
export function inserter<Name extends TableName>(
  verb: Verb,
  table: Name,
  columns: Columns<Name>,
): (rows: Rows) => CompiledQuery {
  const names = sql.join(columns.map(column => sql.ref(column)))
  const values = sql.join(columns.map((_, place) => sql`value->>${sql.lit(place)}`))
  // Each row is read once, into binary: its text would be read again for every column.
  const insert = sql`${sql.raw(verb)} into ${sql.table(table)} (${names})
    with list as materialized (select jsonb(value) as value from json_each(${'[]'})) select ${values} from list`.compile(
    database,
  )
  return rows => ({
    ...insert,
    /** Read when the statement has its turn: till then ids can be replaced. */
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
