export type Value = string | number | null
export type Flag = 'true' | 'false'

/**
 * The columns have no types in SQLite, so a value keeps the one that it was written with. `class` only tells the
 * compiler.
 */
export interface Column<T extends Value = Value> {
  readonly default?: string | number
  readonly unique?: true
  readonly class?: T
}

export interface Table {
  /** The first column is the key. */
  readonly key: 'unique' | 'integer primary key' | 'integer primary key autoincrement' | 'primary key'
  readonly columns: Readonly<Record<string, Column>>
}

export const text: Column<string> = {}
export const number: Column<number> = {}
export const flag: Column<Flag> = {}
export const any: Column<string | number> = {}

export const withDefault = <T extends Value>(column: Column<T>, value: string | number): Column<T> => ({
  ...column,
  default: value,
})

const table =
  <const Key extends Table['key']>(key: Key) =>
  <const Columns extends Table['columns']>(columns: Columns) => ({ key, columns })

export const keyed = table('unique')
export const numbered = table('integer primary key')
/** SQLite gives the ids of deleted rows again, but not in these tables. */
export const numberedOnce = table('integer primary key autoincrement')
export const named = table('primary key')
