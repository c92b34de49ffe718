/** Also the ids of brand, pattern and size in a product, and values without a name: those of a list are ids. */
const isNameOfNumber = (name: string) => /(id|type|status)$|^[bps]?$/i.test(name)
const isNameOfText = (name: string) =>
  /(name|number|code|index|phone|partyreference|vrm|serial|make|location|details|comments|reasons?|content)$/i.test(
    name,
  )

const flag = /^(true|false)$/i
const wholeNumber = /^(0|-?[1-9]\d{0,14})$/
const wrappedDate = /^\/Date\((-?\d{1,15})(?:[+-]\d{4})?\)\/$/

function meaningOfText(text: string, name: string) {
  if (flag.test(text)) return isNameOfText(name) ? text : text.toLowerCase() === 'true'
  if (wholeNumber.test(text) && isNameOfNumber(name)) return Number(text)
  const [, time] = wrappedDate.exec(text) ?? []
  return time === undefined ? text : new Date(Number(time)).toISOString()
}

/** Changes records in place: a copy of 100,000 vehicles would take long. */
function meaningOf(value: unknown, name = ''): unknown {
  if (typeof value === 'string') return meaningOfText(value, name)
  if (typeof value === 'number') return isNameOfText(name) ? String(value) : value
  if (Array.isArray(value)) return value.filter(row => row !== null).map(row => meaningOf(row))
  const record = value as Record<string, unknown>
  if (typeof value === 'object') for (const key in value) record[key] = meaningOf(record[key], key)
  return value
}

/**
 * Reads a JSON answer. Servers write the same value in several ways: an id or a flag as text, a phone number as a
 * number, a date as `/Date(…)/`, and gaps in a list as null. Whoever gets the answer finds one form.
 */
export const readJson = (text: string): unknown => meaningOf(JSON.parse(text))
