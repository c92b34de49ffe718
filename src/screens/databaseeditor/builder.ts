import type { Choice } from '@/database/query'

const noQuery = { query: '', before: '' }
const noTexts = { parameters: '', set: '', where: '', equals: '' }

/** A statement that is put together step by step, and what is typed for it. The texts go in as they are. */
export const newBuilder = () => ({
  ...noQuery,
  ...noTexts,
  table: null as Choice | null,
  /** Of a job that was made on the device. */
  date: '',
  number: '',
})

export type Builder = ReturnType<typeof newBuilder>

function change(builder: Builder, query: string) {
  builder.before = builder.query
  builder.query = query
}

export const add = (builder: Builder, text: string) => change(builder, builder.query + text)

export function addTable(builder: Builder) {
  const { query, table } = builder
  const place = 'UPDATE '.length
  if (query.includes('UPDATE')) change(builder, `${query.slice(0, place)}${table!.value} ${query.slice(place)}`)
  else add(builder, `FROM ${table!.value} `)
}

export function AddTempJobId(builder: Builder) {
  if (builder.date && builder.number) add(builder, `WHERE id like '%${builder.date}%Z_${builder.number}' `)
}

export const undo = (builder: Builder) => void (builder.query = builder.before)
export const clear = (builder: Builder) => void Object.assign(builder, noQuery)
export const clearAll = (builder: Builder) => void Object.assign(builder, noQuery, noTexts)
