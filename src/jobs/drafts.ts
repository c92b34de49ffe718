import { sql } from 'kysely'
import { database, type Queries } from '@/database/connection'
import { failure } from '@/database/log'
import { all, run } from '@/database/query'

/** Whose, and of what. */
export interface DraftKey {
  jobid: string
  userid: string
  screen: string
  /** Of a wheel; empty where the screen is not about one. */
  position: string
}

/** A field's name and its value as JSON. */
export type DraftField = readonly [field: string, value: string]

const of = ({ jobid, userid, screen, position }: DraftKey) =>
  sql<boolean>`jobid = ${jobid} and userid = ${userid} and screen = ${screen} and position = ${position}`

/** In the order of their writing: a field can stand there twice, from before and after the job got another id. */
export async function readDraft(key: DraftKey, names: readonly string[]): Promise<DraftField[]> {
  const fields = await all(
    database
      .selectFrom('drafts')
      .select(['field', 'value'])
      .where(of(key))
      .where('field', 'in', names)
      .orderBy(sql`rowid`),
    failure('ReadDraft', 'Failed to read a draft', 203),
  )
  return fields.map(({ field, value }) => [field!, value!])
}

/** One statement, so that a page that is about to end can still write it. */
export const writeDraft = (key: DraftKey, fields: readonly DraftField[]) =>
  run(
    database
      .insertInto('drafts')
      .orReplace()
      .values(
        fields.map(([field, value]) => ({
          id: [key.jobid, key.userid, key.screen, key.position, field].join('|'),
          ...key,
          field,
          value,
        })),
      ),
    failure('WriteDraft', 'Failed to write a draft', 201),
  )

export const deleteDraft = (key: DraftKey, names: readonly string[], on: Queries = database) =>
  run(
    on.deleteFrom('drafts').where(of(key)).where('field', 'in', names),
    failure('DeleteDraft', 'Failed to delete a draft', 204),
  )
