import {
  Kysely,
  sql,
  SqliteAdapter,
  SqliteIntrospector,
  SqliteQueryCompiler,
  type CompiledQuery,
  type DatabaseConnection,
  type QueryResult,
} from 'kysely'
import type { Engine } from './engine'
import { forgetIds, presentValues } from './presentIds'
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
  forgetIds()
}

export const isOpen = () => engine !== null

/** Of the transaction that runs; null where none does. */
let atCommit: (() => void)[] | null = null

/** For what has to change together with the rows: the work is done when the transaction is committed, before the next turn. */
export function whenCommitted(work: () => void) {
  if (!atCommit) throw new Error('Nothing is committed outside a transaction')
  atCommit.push(work)
}

class Connection implements DatabaseConnection {
  /** Held from a transaction's start to its end. */
  private endTurn: (() => void) | null = null
  private latest = ''

  async executeQuery<Row>(statement: CompiledQuery): Promise<QueryResult<Row>> {
    const { sql } = statement
    this.latest = sql
    let endTurn: (() => void) | undefined
    let parameters: readonly unknown[] | undefined
    try {
      if (!this.endTurn) endTurn = await turns.take(sql)
      if (!engine) throw new Error('The database is not open')
      parameters = presentValues(statement)
      const { rows, changes, insertId } = await engine.run(sql, parameters, this.endTurn !== null)
      return { rows: rows as Row[], numAffectedRows: BigInt(changes), insertId: BigInt(insertId) }
    } catch (error) {
      throw new StatementFailed(sql, parameters ?? statement.parameters, error)
    } finally {
      endTurn?.()
    }
  }

  async begin() {
    this.endTurn = await turns.take('a transaction', () => `the transaction that last ran ${this.latest}`)
    atCommit = []
    try {
      await this.control('begin')
    } catch (error) {
      this.end()
      throw error
    }
  }

  async commit() {
    await this.control('commit')
    for (const work of atCommit!) {
      try {
        work()
      } catch (fault) {
        // The rows are stored: who has written them goes on.
        reportError(fault)
      }
    }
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
    atCommit = null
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

/**
 * Runs the work in one transaction: all of it is committed, or undone, before this settles. Given a transaction it joins
 * that, and a failure undoes the work alone.
 */
export async function transaction<T>(work: (tx: Queries) => Promise<T>, on: Queries = database): Promise<T> {
  if (!on.isTransaction) return on.transaction().execute(work)
  await sql`savepoint joined`.execute(on)
  const before = atCommit!.length
  try {
    const result = await work(on)
    await sql`release joined`.execute(on)
    return result
  } catch (error) {
    atCommit!.length = before
    try {
      await sql`rollback to joined`.execute(on)
      await sql`release joined`.execute(on)
    } catch {
      // SQLite has undone the whole transaction: it takes no more statements, and can't be committed.
    }
    throw error
  }
}
