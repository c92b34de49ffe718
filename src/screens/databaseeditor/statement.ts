import { CompiledQuery, sql } from 'kysely'
import { database, transaction } from '@/database/connection'
import { logInfo } from '@/database/log'
import type { Choice } from '@/database/query'

export async function LoadTables(): Promise<Choice[]> {
  const { rows } = await sql<{
    name: string
  }>`select name from sqlite_master where type = 'table' order by name`.execute(database)
  return rows.map(({ name }) => ({ value: name, text: name.toUpperCase() }))
}

/** Numbers can be larger than JSON has them. */
const json = (value: unknown) =>
  JSON.stringify(value, (_, part: unknown) => (typeof part === 'bigint' ? String(part) : part))

/** Runs what the developer has typed, whatever it is. Gives what to show of its rows, at most so many. */
export async function runStatement(statement: string, most: number): Promise<string> {
  const { rows, numAffectedRows, insertId } = await transaction(tx => tx.executeQuery(CompiledQuery.raw(statement)))
  await logInfo({
    file: 'databaseditor',
    location: 'button_runquery on click',
    description: 'Custom query run',
    details: statement,
  })
  if (!rows.length) return ''
  const isInsert = /^\s*(insert|replace)\b/i.test(statement)
  const summary = {
    rows: { length: rows.length },
    rowsAffected: Number(numAffectedRows),
    insertId: isInsert ? Number(insertId) : undefined,
  }
  return [`Summary: ${json(summary)}`, ...rows.slice(0, most).map(json)].map(text => `${text}\n\n`).join('')
}
