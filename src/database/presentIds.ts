import {
  SqliteQueryCompiler,
  type CompiledQuery,
  type InsertQueryNode,
  type OperationNode,
  type ValuesNode,
} from 'kysely'
import { schema, tableNames, type TableName } from './schema/schema'

/** A column that holds ids. */
type IdPlace = readonly [table: TableName, column: string, ...unknown[]]

/** Since the page was opened. */
const replaced = new Map<unknown, { newId: string; places: readonly IdPlace[] }>()

/** Who still holds the old id reaches the record in these places all the same. */
export function rememberId(oldId: string, newId: string, places: readonly IdPlace[]) {
  replaced.set(oldId, { newId, places })
}

/** For an id that is given out again: it means another record from now on. */
export function forgetId(id: string) {
  replaced.delete(id)
}

/** For another database. */
export const forgetIds = () => replaced.clear()

/** Where a statement keeps an old id, it may miss its record: tests look at each. */
let oldIdStays: ((id: unknown, column: string) => void) | null = null
export const whenOldIdStays = (look: typeof oldIdStays) => void (oldIdStays = look)

const isSame = (name: string, other: string) => name.toLowerCase() === other.toLowerCase()

function presentId(value: unknown, column: string, isIn: (table: TableName) => boolean): unknown {
  const now = replaced.get(value)
  if (now?.places.some(([table, name]) => isSame(name, column) && isIn(table))) return now.newId
  if (now) oldIdStays?.(value, column)
  return value
}

const columnNames = new Set(
  tableNames.flatMap(table => Object.keys(schema[table].columns)).map(name => name.toLowerCase()),
)

/** Goes through a statement as it is written: a value belongs to the column that is named last before it. */
class ValueReader extends SqliteQueryCompiler {
  private column = ''

  constructor(private readonly read: (value: unknown, column: string) => unknown) {
    super()
  }

  protected override append(text: string) {
    this.column = text.match(/\w+/g)?.findLast(word => columnNames.has(word.toLowerCase())) ?? this.column
    super.append(text)
  }

  protected override addParameter(value: unknown) {
    super.addParameter(this.read(value, this.column))
  }

  /** The rows of an insert name no columns: their values stand in the order of its list. */
  protected override visitValues({ values: rows }: ValuesNode) {
    const { columns } = this.parentNode as InsertQueryNode
    for (const { kind, values } of rows) {
      for (const [place, value] of values.entries()) {
        this.column = columns![place]!.column.name
        if (kind === 'ValueListNode') this.visitNode(value as OperationNode)
        else this.addParameter(value)
      }
    }
  }
}

/**
 * The statement's values, with the ids that its records have now: "T4" is replaced where a vehicle's id stands, not in a note.
 * A statement that was given as finished text means what it says.
 */
export function presentValues({ sql, parameters, query, queryId }: CompiledQuery): readonly unknown[] {
  if (oldIdStays && replaced.size) {
    for (const value of parameters)
      for (const id of replaced.keys()) if (String(value).includes(`["${String(id)}"`)) oldIdStays(id, 'a list')
  }
  if (!parameters.some(value => replaced.has(value))) return parameters
  const names = (table: TableName) => new RegExp(`\\b${table}\\b`).test(sql)
  const present = new ValueReader((value, column) => presentId(value, column, names)).compileQuery(
    query,
    queryId,
  ).parameters
  return present.length === parameters.length ? present : parameters
}

/** The same for rows given as lists of values. */
export const presentRows = <Row extends readonly unknown[]>(
  table: TableName,
  columns: readonly string[],
  rows: readonly Row[],
) =>
  replaced.size
    ? rows.map(row => row.map((value, place) => presentId(value, columns[place]!, name => name === table)))
    : rows
