import { sql } from 'kysely'
import { database, type Queries } from '@/database/connection'
import { failure } from '@/database/log'
import { all, run } from '@/database/query'

/** The screen and the job that a draft belongs to. */
export interface DraftKey {
  jobid: string
  userid: string
  screen: string
  /** The wheel's position, or an empty text where the screen is not about a wheel. */
  position: string
}

/** The name of a field and its value as JSON. */
export type DraftField = readonly [field: string, value: string]

/**
 * The id of a vehicle that the fitter has chosen on a screen but not accepted yet. `changevehicle` and `newjob` keep it
 * within the value of the field.
 */
export const idOfChosenVehicle = sql<string>`iif(field = 'chosen', coalesce(value ->> 'vehicleId', value ->> 'is'), null)`

/** The server has given the vehicle its own id. */
export const renameChosenVehicle = (oldId: string, newId: string, on: Queries) =>
  run(
    on
      .updateTable('drafts')
      .set({ value: sql<string>`json_replace(value, '$.vehicleId', ${newId}, '$.is', ${newId})` })
      .where(idOfChosenVehicle, '=', oldId),
    failure('RenameDraftVehicle', 'Failed to update the vehicle id in drafts', 202),
  )

const belongsTo = ({ jobid, userid, screen, position }: DraftKey) =>
  sql<boolean>`jobid = ${jobid} and userid = ${userid} and screen = ${screen} and position = ${position}`

/**
 * Gives the fields in the order in which they were written. A field can be there twice if the job got another id
 * meanwhile: the later one counts.
 */
export async function readDraft(key: DraftKey, names: readonly string[]): Promise<DraftField[]> {
  const fields = await all(
    database
      .selectFrom('drafts')
      .select(['field', 'value'])
      .where(belongsTo(key))
      .where('field', 'in', names)
      .orderBy(sql`rowid`),
    failure('ReadDraft', 'Failed to read a draft', 203),
  )
  return fields.map(({ field, value }) => [field!, value!])
}

/** It is a single statement, so that a page that is about to end can still write it. */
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
    on.deleteFrom('drafts').where(belongsTo(key)).where('field', 'in', names),
    failure('DeleteDraft', 'Failed to delete a draft', 204),
  )
