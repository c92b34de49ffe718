import {
  SqliteQueryCompiler,
  type CompiledQuery,
  type InsertQueryNode,
  type OperationNode,
  type ValuesNode,
} from 'kysely'
import { schema, tableNames, type TableName } from './schema/schema'

type IdPlace = readonly [table: TableName, column: string, ...unknown[]]

/** Ids that were replaced since the page opened. Screens can still hold the old ones. */
const replaced = new Map<unknown, { newId: string; places: readonly IdPlace[] }>()

/** From now on a statement that names the old id in one of these columns reaches the record under its new id. */
export function rememberId(oldId: string, newId: string, places: readonly IdPlace[]) {
  replaced.set(oldId, { newId, places })
}

/** Call it when an id is given out again: from then on it means another record. */
export function forgetId(id: string) {
  replaced.delete(id)
}

export const forgetIds = () => replaced.clear()

/** For ids that are stored outside the database: an id can have been replaced since it was read. */
export const latestId = (id: string) => replaced.get(id)?.newId ?? id

/** Tests set this to hear of old ids that a statement names elsewhere, and which may therefore miss their record. */
let oldIdStays: ((id: unknown, column: string) => void) | null = null
export const whenOldIdStays = (look: typeof oldIdStays) => void (oldIdStays = look)

const isSame = (name: string, other: string) => name.toLowerCase() === other.toLowerCase()

function presentId(value: unknown, column: string, isIn: (table: TableName) => boolean): unknown {
  const replacement = replaced.get(value)
  if (!replacement) return value
  if (replacement.places.some(([table, name]) => isSame(name, column) && isIn(table))) return replacement.newId
  oldIdStays?.(value, column)
  return value
}

const columnNames = new Set(
  tableNames.flatMap(table => Object.keys(schema[table].columns)).map(name => name.toLowerCase()),
)

/** Compiles a statement once more to find the column of each value: it is the column that is named last before it. */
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

  /** The values of an insert stand in the order of its list of columns. */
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

function reportOldIdsInLists(parameters: readonly unknown[], report: NonNullable<typeof oldIdStays>) {
  for (const value of parameters) {
    for (const id of replaced.keys()) {
      if (String(value).includes(`["${String(id)}"`)) report(id, 'a list')
    }
  }
}

/**
 * Gives the statement's values with replaced ids brought up to date: "T4" changes where a vehicle's id stands, but not
 * in a note. A statement that was written as plain SQL text is left as it is.
 */
export function presentValues({ sql, parameters, query, queryId }: CompiledQuery): readonly unknown[] {
  if (oldIdStays) reportOldIdsInLists(parameters, oldIdStays)
  if (!parameters.some(value => replaced.has(value))) return parameters
  const isNamed = (table: TableName) => new RegExp(`\\b${table}\\b`).test(sql)
  const reader = new ValueReader((value, column) => presentId(value, column, isNamed))
  const present = reader.compileQuery(query, queryId).parameters
  return present.length === parameters.length ? present : parameters
}

/** Does the same for rows that are given as lists of values. */
export const presentRows = <Row extends readonly unknown[]>(
  table: TableName,
  columns: readonly string[],
  rows: readonly Row[],
) =>
  replaced.size
    ? rows.map(row => row.map((value, place) => presentId(value, columns[place]!, name => name === table)))
    : rows
