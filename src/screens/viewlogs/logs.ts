/*
 * Lists the log, reads the details of one entry and empties the whole table. The list has no
 * details, so they are fetched by the id of a listed entry.
 */
import { database } from '@/database/connection'
import { decodeText } from '@/database/text'

export function LoadLogs(errorsOnly: boolean, apiCallsOnly: boolean) {
  let entries = database
    .selectFrom('log')
    .select(['id', 'datetime', 'file', 'location', 'iserror', 'isapicall', 'description', 'errorcode'])
  // Both conditions apply if both are asked for. The flags are stored as texts.
  if (errorsOnly) entries = entries.where('iserror', '=', 'true')
  if (apiCallsOnly) entries = entries.where('isapicall', '=', 'true')
  return entries.execute()
}

export type ListedEntry = Awaited<ReturnType<typeof LoadLogs>>[number]

export async function readDetails(id: number): Promise<string> {
  const { details } = await database.selectFrom('log').select('details').where('id', '=', id).executeTakeFirstOrThrow()
  return decodeText(details ?? '')
}

export const ClearLogs = () => database.deleteFrom('log').execute()
