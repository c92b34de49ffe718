import { serverTime } from '@/server/jobs'

const fresh = 28 * 24 * 60 * 60 * 1000

/** As stored: the server's date, or the device's own long one. Null where there is none. */
export function lastAudit(
  stored: string | null,
  now = Date.now(),
): { time: number; text: string; age: 'old' | 'fresh' | null } | null {
  const time = serverTime(stored)
  if (time === null || Number.isNaN(time)) return null
  const date = new Date(time)
  const past = now - time
  return {
    time,
    text: `${date.getDate()}/${date.getMonth() + 1}/${date.getFullYear()}`,
    age: past > fresh ? 'old' : past < fresh ? 'fresh' : null,
  }
}
