import { serverTime } from '@/server/jobs'

const longestFresh = 28 * 24 * 60 * 60 * 1000

/** Reads the date of a vehicle's last audit, which the server and the device store in different forms. */
export function lastAudit(
  stored: string | null,
  now = Date.now(),
): { time: number; text: string; age: 'old' | 'fresh' | null } | null {
  const time = serverTime(stored)
  if (time === null || Number.isNaN(time)) return null
  const date = new Date(time)
  const age = now - time
  return {
    time,
    text: `${date.getDate()}/${date.getMonth() + 1}/${date.getFullYear()}`,
    age: age > longestFresh ? 'old' : age < longestFresh ? 'fresh' : null,
  }
}
