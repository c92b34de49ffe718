import type { CompiledQuery } from 'kysely'
import { insertRows, SqliteNewBatchTransaction } from '@/database/batches'
import { transaction, type Queries } from '@/database/connection'
import { timedFailure } from '@/database/log'
import type { TableName } from '@/database/schema/schema'
import { clearTable, rowsInPlace, storeRows, type List } from '@/reference/lists'

type Step = (statements: CompiledQuery[], total: number, tx: Queries) => Promise<void>

/** What the log is told if it fails. */
export const logged = (location: string, description: string): Step => (statements, _, tx) =>
  storeRows(statements, timedFailure(location, description), tx)

/** Shows how far a long list has come. */
export const counted = (label: string): Step => (statements, total, tx) =>
  SqliteNewBatchTransaction(statements, { label, total, count: 1 }, tx)

interface WarehouseList<Name extends TableName, Record> extends List<Name, Record> {
  location: string
  clear: Step
  store: Step
}

/** Replaces the whole table, or leaves it as it was. Of two records with one key the later holds. */
export const warehouseWriter =
  <Name extends TableName, Record>({ table, columns, row, location, clear, store }: WarehouseList<Name, Record>) =>
  (records: readonly Record[]) =>
    transaction(async tx => {
      const inserts = insertRows('insert or replace', table, columns, rowsInPlace(records, row, location))
      await clear([clearTable(table)], records.length, tx)
      await store(inserts, records.length, tx)
    })
