/*
 * Turns a queued job, its work items and its photos into the name and value pairs of the form that
 * goes to the server. Tables of rows say which stored column becomes which field. fieldsOf applies
 * such a table to one record; JobPushForm does so for the job itself and appends work items and
 * photos that have already been through fieldsOf.
 */
import type { Value } from '@/database/schema/columns'
import { decodeText, wholeNumber } from '@/database/text'
import { jobForm, type PushedJob, type QueuedJob, type Row } from './sentColumns'

type Fields = Record<string, Value | boolean>

/** Makes the fields that the server gets of a copied row. */
export function fieldsOf<From extends object>(columns: readonly Row<From>[], copy: From): Fields {
  const fields: Fields = {}
  // A row without a name sends nothing. A row without a column hands null to its converter, which
  // can still work out a value from the whole copy.
  for (const [column, , name, convert] of columns) {
    if (name === null) continue
    const value = column === null ? null : (copy as Record<string, Value>)[column]!
    fields[name] = convert(value, copy)
  }
  return fields
}

export type WorkItemPushRecord = Fields & { WheelPosition: string }
export type PhotoPushRecord = Fields & { tabletPhotoId: number }

export interface QueuedJobDetails {
  job: QueuedJob
  workItems: WorkItemPushRecord[]
  photos: PhotoPushRecord[]
}

/** The log leaves these out: pictures are too large for it. */
const unlogged = [
  'sigImage_Driver',
  'sigImage_Fitter',
  'osvaxleconfig',
  'tabletVersionNumberWhenPaused',
  'tabletVersionNumberAtCompletion',
]

/**
 * Without any of these three signs the signature fields are missing from the form, not sent as
 * null.
 */
const isSigned = ({ signaturestimestamp, quickinspectcomplete, fullinspectcomplete }: QueuedJob) =>
  wholeNumber(signaturestimestamp) !== null || quickinspectcomplete === 'true' || fullinspectcomplete === 'true'

/** Gives a job as the server gets it, and the text of its log entry. */
export function JobPushForm({ job, workItems, photos }: QueuedJobDetails, isComplete: boolean) {
  const { work, signatures, order } = jobForm
  const columns: readonly Row<PushedJob>[] = [...work, ...(isSigned(job) ? signatures : []), ...order]
  const fields = Object.entries(fieldsOf(columns, { ...job, isComplete }))
  const lists = [
    ['workItemList[]', workItems],
    ['photos[]', photos],
  ] as const
  // A list repeats its name for each record: two photos give two 'photos[]' parts, and no photos
  // give none.
  return {
    parts: [
      ...fields.map(([name, value]) => [name, value === null ? 'null' : decodeText(String(value))] as const),
      ...lists.flatMap(([name, records]) => records.map(record => [name, JSON.stringify(record)] as const)),
    ],
    logged: JSON.stringify({ ...Object.fromEntries(fields.filter(([name]) => !unlogged.includes(name))), photos: [] }),
  }
}
