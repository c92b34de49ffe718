import type { Flag } from './schema/columns'

// Stored text holds its quotes in encoded form.
export const encodeText = (text: string) => text.replaceAll('"', '%22').replaceAll("'", '%27')
export const decodeText = (text: string) => text.replaceAll('%22', '"').replaceAll('%27', "'")

export const flagOf = (value: boolean | null | undefined): Flag => (value === true ? 'true' : 'false')

/** For questions that can be unanswered: null is no answer yet. */
export function yesOrNo(flag: unknown): boolean | null {
  if (flag === 'true') return true
  return flag === 'false' ? false : null
}
export const flagOrNull = (answer: boolean | null) => (answer === null ? null : flagOf(answer))

/** Several columns have the texts "NULL" or "null" for no value. */
export const isSet = (value: string | number | null | undefined) =>
  value !== null && value !== undefined && value !== '' && value !== 'NULL' && value !== 'null'

export const orEmpty = (text: string | null | undefined) => (isSet(text) ? text! : '')

/** Lists of stock show "N/A" in every language. */
export const orNone = (text: string | null | undefined) => (isSet(text) ? text! : 'N/A')

/** Ids come as numbers from the server, and as texts from drop-downs and some columns. */
export type Id = string | number | null | undefined

/** Reads the digits that a text begins with. Null where there are none. */
export function wholeNumber(value: Id): number | null {
  const number = parseInt(String(value), 10)
  return Number.isNaN(number) ? null : number
}

/** False for temporary ids. Those of jobs can begin with digits too. */
export const isServerId = (id: Id): boolean => /^\d+$/.test(String(id)) && Number(id) > 0
