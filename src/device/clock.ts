const twoDigits = (value: number) => String(value).padStart(2, '0')
const timeOfDay = (date: Date) => `${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`

/** The time as log entries carry it: weekday, date, time and zone in English. */
export const localDateTimeText = (date = new Date()) => date.toString()

/**
 * Gives "year/month/day hours:minutes" in local time, or -1 where there is no time. The server has dates before 1970
 * for "no date".
 */
export function GenerateDisplayDate(milliseconds: number | string | null | undefined): string | -1 {
  const time = parseInt(String(milliseconds), 10)
  if (!(time > 0)) return -1
  const date = new Date(time)
  if (Number.isNaN(date.getTime())) return -1
  return `${date.getFullYear()}/${twoDigits(date.getMonth() + 1)}/${twoDigits(date.getDate())} ${timeOfDay(date)}`
}

export function GenerateDisplayTime(input: number | string | Date | null | undefined): string | -1 {
  if (input === null || input === undefined || input === '') return -1
  const date = new Date(input)
  return date.getTime() > 0 ? timeOfDay(date) : -1
}
