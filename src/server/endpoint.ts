import { NoList } from './failures'
import { callServer, send, type Call, type Fields } from './transport'

interface Details<Values extends unknown[], Answer> extends Pick<
  Call,
  'form' | 'token' | 'answer' | 'failed' | 'timeout'
> {
  fields?: (...values: Values) => Fields
  take?: (answer: never, hasNoContent: boolean) => Answer
}

export type Names = readonly [file: string, location: string]

/**
 * Makes an operation of a call. `names` say where the log files its failures, and may depend on who asks. Without them
 * failures are not logged, and a 401 does not sign the fitter out.
 */
export const endpoint =
  <Answer, Values extends unknown[] = []>(
    path: string,
    names: Names | ((...values: Values) => Names) | null,
    { fields, ...options }: Details<Values, Answer> = {},
  ) =>
  async (...values: Values): Promise<Answer> => {
    const call = { path, fields: fields?.(...values), ...options }
    if (!names) return send<Answer>(call)
    return callServer<Answer>(call, ...(typeof names === 'function' ? names(...values) : names))
  }

/** For lists of what is new: no value means that nothing is. Anything else that is no list is a failure. */
export function listOf<Row>(answer: Row[] | null | undefined): Row[] {
  if (Array.isArray(answer)) return answer
  if (answer === null || answer === undefined) return []
  throw new Error('No list')
}

/**
 * For lists that replace the stored one, or whose date the caller stores. Without a value it throws `NoList`, so that
 * both stay as they are.
 */
export function wholeListOf<Row>(answer: Row[] | null | undefined): Row[] {
  if (answer === null || answer === undefined) throw new NoList()
  return listOf(answer)
}

/** For lists that come in parts, of which the last is empty or has no content. Null is a failure, not the last part. */
export function chunkOf<Row>(answer: Row[] | null, hasNoContent: boolean): Row[] {
  if (hasNoContent) return []
  if (!Array.isArray(answer)) throw new Error('No list')
  return answer
}

/** For answers that must have a value. */
export function recordOf<Row>(answer: Row | null): Row {
  if (answer === null || answer === undefined) throw new Error('No record')
  return answer
}

/** For counts: no value gives null, and never 0. */
export function numberOf(answer: number | string | null): number | null {
  if (answer === null || String(answer).trim() === '') return null
  const read = Number(answer)
  if (Number.isNaN(read)) throw new Error('No number')
  return read
}
