import { sql, type CompiledQuery } from 'kysely'
import { database, transaction, type Queries } from './connection'
import { reported } from './log'
import { progress } from './progress'
import { schema, type TableName } from './schema/schema'

export const rowsAStatement = 499

interface Progress {
  /** Shown before the count. */
  label: string
  total: number
  /** Shown after the first statement. */
  count?: number
  /** How many statements at the head of the list store no rows. */
  rowless?: number
}

async function runBatch(statements: readonly CompiledQuery[], location: string, on: Queries, done: (position: number) => void) {
  await transaction(async tx => {
    for (const [position, statement] of statements.entries()) {
      try {
        await tx.executeQuery(statement)
      } catch (error) {
        const failure = { location, description: 'Batch transaction query failed', code: 201 }
        throw reported(error, failure, `Failed transaction ${position}`)
      }
      done(position)
    }
  }, on)
}

/** All of the statements, or none. */
export const SqliteBatchTransaction = (statements: readonly CompiledQuery[], on: Queries = database) =>
  runBatch(statements, 'SqliteBatchTransaction', on, () => {})

/** The same, and tells after each statement how far it has come. */
export async function SqliteNewBatchTransaction(
  statements: readonly CompiledQuery[],
  { label, total, count = 0, rowless = 0 }: Progress,
  on: Queries = database,
) {
  await runBatch(statements, 'SqliteNewBatchTransaction', on, position => {
    progress.value = `${label}${count}/${total}`
    if (position >= rowless) count += rowsAStatement
  })
}

/** Inserts rows given as lists of values in the order of the columns: one JSON parameter a statement, whatever their number. */
export function insertRows<Name extends TableName>(
  verb: 'insert' | 'insert or replace',
  table: Name,
  columns: readonly (keyof (typeof schema)[Name]['columns'] & string)[],
  rows: readonly (readonly (string | number | null)[])[],
): CompiledQuery[] {
  const names = sql.join(columns.map(column => sql.ref(column)))
  const values = sql.join(columns.map((_, place) => sql`value->>${sql.lit(place)}`))
  const statements: CompiledQuery[] = []
  for (let from = 0; from < rows.length; from += rowsAStatement) {
    const group = JSON.stringify(rows.slice(from, from + rowsAStatement))
    statements.push(
      sql`${sql.raw(verb)} into ${sql.table(table)} (${names}) select ${values} from json_each(${group})`.compile(database),
    )
  }
  return statements
}
