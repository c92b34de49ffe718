import { NoList } from './failures'
import { callServer, send, type Call, type Fields } from './transport'

interface Details<Values extends unknown[], Answer> extends Pick<Call, 'form' | 'token' | 'answer' | 'failed'> {
  fields?: (...values: Values) => Fields
  take?: (answer: never) => Answer
}

export type Names = readonly [file: string, location: string]

/**
 * A call as an operation. The log knows it by these names, which may depend on who asks; without them a failure is neither
 * logged nor does it sign out.
 */
export const endpoint =
  <Answer, Values extends unknown[] = []>(
    path: string,
    names: Names | ((...values: Values) => Names) | null,
    { fields, ...form }: Details<Values, Answer> = {},
  ) =>
  async (...values: Values): Promise<Answer> => {
    const call = { path, fields: fields?.(...values), ...form }
    if (!names) return send<Answer>(call)
    return callServer<Answer>(call, ...(typeof names === 'function' ? names(...values) : names))
  }

/** No value is an empty list: nothing is new. Anything else that is no list can't be read. */
export function listOf<Row>(answer: Row[] | null | undefined): Row[] {
  if (Array.isArray(answer)) return answer
  if (answer === null || answer === undefined) return []
  throw new Error('No list')
}

/** A list that takes the place of the stored one, or whose date the caller moves on: without a value both stay. */
export function wholeListOf<Row>(answer: Row[] | null | undefined): Row[] {
  if (answer === null || answer === undefined) throw new NoList()
  return listOf(answer)
}

/** A part of a list that is asked for until an empty one comes: no value is a failure, not the end. */
export function chunkOf<Row>(answer: Row[] | null): Row[] {
  if (!Array.isArray(answer)) throw new Error('No list')
  return answer
}

/** No value is no answer. */
export function recordOf<Row>(answer: Row | null): Row {
  if (answer === null || answer === undefined) throw new Error('No record')
  return answer
}

/** No value is null, never 0. */
export function numberOf(answer: number | string | null): number | null {
  if (answer === null || String(answer).trim() === '') return null
  const read = Number(answer)
  if (Number.isNaN(read)) throw new Error('No number')
  return read
}
