import type { Choice } from '@/database/query'

const noQuery = { query: '', before: '' }
const noTexts = { parameters: '', set: '', where: '', equals: '' }

/**
 * A statement that is built step by step, with what is typed for the next steps. Quotes in it are not doubled: the
 * developer sees the statement and answers for it.
 */
export const newBuilder = () => ({
  ...noQuery,
  ...noTexts,
  table: null as Choice | null,
  /** The date and the number are parts of the id of a job that was made on the device. */
  date: '',
  number: '',
})

export type Builder = ReturnType<typeof newBuilder>

function changeQuery(builder: Builder, query: string) {
  builder.before = builder.query
  builder.query = query
}

export const add = (builder: Builder, text: string) => changeQuery(builder, builder.query + text)

export function addTable(builder: Builder) {
  const { query, table } = builder
  const { length } = 'UPDATE '
  if (query.includes('UPDATE')) changeQuery(builder, `${query.slice(0, length)}${table!.value} ${query.slice(length)}`)
  else add(builder, `FROM ${table!.value} `)
}

export function AddTempJobId(builder: Builder) {
  if (builder.date && builder.number) add(builder, `WHERE id like '%${builder.date}%Z_${builder.number}' `)
}

export const undo = (builder: Builder) => void (builder.query = builder.before)
export const clear = (builder: Builder) => void Object.assign(builder, noQuery)
export const clearAll = (builder: Builder) => void Object.assign(builder, noQuery, noTexts)
