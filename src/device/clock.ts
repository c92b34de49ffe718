const two = (value: number) => String(value).padStart(2, '0')
const timeOfDay = (date: Date) => `${two(date.getHours())}:${two(date.getMinutes())}`

/** Weekday, date, time and zone in English, as log entries carry it. */
export const localDateTimeText = (date = new Date()) => date.toString()

/** Year/month/day hours:minutes in local time; -1 for what is no time, or one before 1970: nothing here is so old. */
export function GenerateDisplayDate(milliseconds: number | string | null | undefined): string | -1 {
  const read = parseInt(String(milliseconds), 10)
  if (!(read > 0)) return -1
  const date = new Date(read)
  if (Number.isNaN(date.getTime())) return -1
  return `${date.getFullYear()}/${two(date.getMonth() + 1)}/${two(date.getDate())} ${timeOfDay(date)}`
}

export function GenerateDisplayTime(input: number | string | Date | null | undefined): string | -1 {
  if (input === null || input === undefined || input === '') return -1
  const date = new Date(input)
  return date.getTime() > 0 ? timeOfDay(date) : -1
}
