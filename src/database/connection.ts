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

/** What an operation runs its statements on: the database, or the transaction that it joins. */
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

const memories = [forgetIds]

/** For what the app remembers of the open database: `forget` runs when another one opens. */
export const whenAnotherOpens = (forget: () => void) => void memories.push(forget)

export function useEngine(opened: Engine) {
  engine = opened
  for (const forget of memories) forget()
}

export const isOpen = () => engine !== null

/** What is to be done once the running transaction is committed. Null while none runs. */
let atCommit: (() => void)[] | null = null

/**
 * Runs the work right after the commit, and not at all after a rollback: for state outside the database that has to
 * agree with the rows.
 */
export function whenCommitted(work: () => void) {
  if (!atCommit) throw new Error('Nothing is committed outside a transaction')
  atCommit.push(work)
}

class Connection implements DatabaseConnection {
  /** Set while a transaction runs. */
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
        // The rows are stored by now, so whoever wrote them must not be told of a failure.
        reportError(fault)
      }
    }
    this.end()
  }

  async rollback() {
    try {
      await this.control('rollback')
    } catch {
      // After some errors SQLite has already rolled back by itself.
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
 * Runs the work in one transaction, which is committed or undone when this settles. Where `on` is a transaction
 * already, the work joins it, and a failure undoes only this work.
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
      // SQLite has undone the whole transaction. The engine refuses all that still wants to run in it.
    }
    throw error
  }
}
