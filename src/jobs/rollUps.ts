import { sql } from 'kysely'
import { database, type Queries } from '@/database/connection'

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
