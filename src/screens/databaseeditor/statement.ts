import { CompiledQuery, sql } from 'kysely'
import { database, transaction } from '@/database/connection'
import { logInfo } from '@/database/log'
import type { Choice } from '@/database/query'

export async function LoadTables(): Promise<Choice[]> {
  const { rows } = await sql<{
    name: string
  }>`select name from sqlite_master where type = 'table' and name not like 'sqlite%' order by name`.execute(database)
  return rows.map(({ name }) => ({ value: name, text: name.toUpperCase() }))
}

/** A number too large for JavaScript comes as a bigint, which JSON lacks, so it is written as a text. */
const toJson = (value: unknown) =>
  JSON.stringify(value, (_, part: unknown) => (typeof part === 'bigint' ? String(part) : part))

/** Runs whatever the developer has typed. Gives a summary and at most `maxItems` rows as text. */
export async function runStatement(statement: string, maxItems: number): Promise<string> {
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
  const paragraphs = [`Summary: ${toJson(summary)}`, ...rows.slice(0, maxItems).map(toJson)]
  return paragraphs.map(text => `${text}\n\n`).join('')
}
