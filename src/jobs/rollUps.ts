import { sql } from 'kysely'
import { database, type Queries } from '@/database/connection'
import { GetAll30MinRetorqueTimestampsByJob } from './workItems'

/** Tags and wrench numbers are compared as texts, so "9" is higher than "10". */
export async function SetTorqueTargetTagAndWrenchNumberOnJob_ForJobId(jobId: string, on: Queries = database) {
  await sql`update jobs set (torquetarget, torquetagnumber, torquewrenchnumber) = (
    select coalesce(max(nullif(torque, '')), 0), coalesce(max(torquetag), ''), coalesce(max(torquewrenchnumber), '')
    from workitems where jobid = jobs.id
  ) where id = ${jobId}`.execute(on)
}

export async function SetWheelRemovedOnJob_ForJobId(jobId: string, on: Queries = database) {
  await sql`update jobs set wheelremoved =
    iif(exists (select 1 from workitems where jobid = jobs.id and wheelremoved = 'true'), 'true', 'false')
  where id = ${jobId}`.execute(on)
}

/** Tells whether 30 minutes have passed since a time in seconds. */
export const Validate30MinRetorque = (retorqued: number) => Date.now() / 1000 - retorqued >= 30 * 60

/**
 * Gives the wheel whose 30 minutes are not over yet, or null. Only the last one has to be checked: all others were
 * earlier.
 */
export async function wheelToRetorque(jobId: string): Promise<string | null> {
  const times = (await GetAll30MinRetorqueTimestampsByJob(jobId))
    .map(({ ReTorqueTime, wheelposition }) => ({
      seconds: (Date.parse(ReTorqueTime ?? '') || 0) / 1000,
      wheelposition,
    }))
    .sort((one, other) => other.seconds - one.seconds)
  const [latest] = times
  return !latest || Validate30MinRetorque(latest.seconds) ? null : String(latest.wheelposition)
}
