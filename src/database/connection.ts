import {
  Kysely, SqliteAdapter, SqliteIntrospector, SqliteQueryCompiler,
  type CompiledQuery, type DatabaseConnection, type QueryResult,
} from 'kysely'
import type { Engine } from './engine'
import type { Schema } from './schema/schema'
import { Turns } from './turns'

/** The database, or the transaction that an operation joins. */
export type Queries = Kysely<Schema>

export class StatementFailed extends Error {
  constructor(
    readonly sql: string,
    readonly parameters: readonly unknown[],
    cause: unknown,
  ) {
    super(cause instanceof Error ? cause.message : String(cause), { cause })
  }
}

let engine: Engine | null = null
const turns = new Turns()

export function useEngine(opened: Engine) {
  engine = opened
}

export const isOpen = () => engine !== null

class Connection implements DatabaseConnection {
  /** Held from a transaction's start to its end. */
  private endTurn: (() => void) | null = null
  private latest = ''

  async executeQuery<Row>({ sql, parameters }: CompiledQuery): Promise<QueryResult<Row>> {
    this.latest = sql
    const endTurn = this.endTurn ? null : await turns.take(sql)
    try {
      if (!engine) throw new Error('The database is not open')
      const { rows, changes, insertId } = await engine.run(sql, parameters)
      return { rows: rows as Row[], numAffectedRows: BigInt(changes), insertId: BigInt(insertId) }
    } catch (error) {
      throw new StatementFailed(sql, parameters, error)
    } finally {
      endTurn?.()
    }
  }

  async begin() {
    this.endTurn = await turns.take('a transaction', () => `the transaction that last ran ${this.latest}`)
    try {
      await this.control('begin')
    } catch (error) {
      this.end()
      throw error
    }
  }

  async commit() {
    await this.control('commit')
    this.end()
  }

  async rollback() {
    try {
      await this.control('rollback')
    } catch {
      // SQLite has already rolled back by itself.
    }
    this.end()
  }

  async *streamQuery(): AsyncIterableIterator<never> {
    throw new Error('Rows come all at once')
  }

  private async control(sql: string) {
    await engine!.run(sql, [])
  }

  private end() {
    this.endTurn?.()
    this.endTurn = null
  }
}

export const database: Queries = new Kysely<Schema>({
  dialect: {
    createAdapter: () => new SqliteAdapter(),
    createQueryCompiler: () => new SqliteQueryCompiler(),
    createIntrospector: db => new SqliteIntrospector(db),
    createDriver: () => ({
      init: async () => {},
      destroy: async () => {},
      acquireConnection: async () => new Connection(),
      releaseConnection: async () => {},
      beginTransaction: connection => (connection as Connection).begin(),
      commitTransaction: connection => (connection as Connection).commit(),
      rollbackTransaction: connection => (connection as Connection).rollback(),
    }),
  },
})

/** Runs the work in one transaction, or joins the one given. It is committed, or rolled back, before this settles. */
export const transaction = <T>(work: (tx: Queries) => Promise<T>, on: Queries = database): Promise<T> =>
  on.isTransaction ? work(on) : on.transaction().execute(work)
