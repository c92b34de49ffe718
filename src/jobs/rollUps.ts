import { sql } from 'kysely'
import { database, type Queries } from '@/database/connection'
import { GetAll30MinRetorqueTimestampsByJob } from './workItems'

/** Tags and wrench numbers are texts: 9 comes after 10. */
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

/** Whether the wheels have had their 30 minutes, from a time in seconds. */
export const Validate30MinRetorque = (retorqued: number) => Date.now() / 1000 - retorqued >= 30 * 60

/** The wheel that has not had its 30 minutes; null where none is left. The last one decides: when its time is over, that of all others is. */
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
