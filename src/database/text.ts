import type { Flag } from './schema/columns'

/** Stored text holds no quotes. */
export const encodeText = (text: string) => text.replaceAll('"', '%22').replaceAll("'", '%27')
export const decodeText = (text: string) => text.replaceAll('%22', '"').replaceAll('%27', "'")

export const flagOf = (value: boolean | null | undefined): Flag => (value === true ? 'true' : 'false')

/** Yes, no or nothing yet, from its flag and back. */
export const yesOrNo = (flag: unknown) => (flag === 'true' ? true : flag === 'false' ? false : null)
export const flagOrNull = (answer: boolean | null) => (answer === null ? null : flagOf(answer))

/** "NULL" and "null" are the defaults of several columns. */
export const isSet = (value: string | number | null | undefined) =>
  value !== null && value !== undefined && value !== '' && value !== 'NULL' && value !== 'null'

export const orEmpty = (text: string | null | undefined) => (isSet(text) ? text! : '')

/** For lists of stock, in every language. */
export const orNone = (text: string | null | undefined) => (isSet(text) ? text! : 'N/A')

/** As drop-downs and stored rows hand ids over. */
export type Id = string | number | null | undefined

/** The leading digits of a text, as drop-downs and stored ids hand them over; null for what is no number. */
export function wholeNumber(value: Id): number | null {
  const read = parseInt(String(value), 10)
  return Number.isNaN(read) ? null : read
}

/** What was made on the device has a temporary id, which can begin with digits too. */
export const isServerId = (id: Id): boolean => /^\d+$/.test(String(id)) && Number(id) > 0
