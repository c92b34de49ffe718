import { database } from '@/database/connection'
import { failure } from '@/database/log'
import { run } from '@/database/query'
import { encodeText, type Id } from '@/database/text'

/** What the jobs without a vehicle have in its place. */
export const placeholder = '0'

/** A job without a vehicle is worked on the one that all such jobs share: it takes this job's registration and fleet. */
export async function ZeroVehicleIdCheck(vehicleId: Id, vrm: string | null, fleetid: Id) {
  if (String(vehicleId) !== placeholder) return
  const name = vrm === null ? null : encodeText(vrm)
  const known = { vrm: name, fleetid: fleetid as number | null, fleetnumber: name }
  await run(
    database
      .insertInto('cache_vehicledata')
      .values({ id: placeholder, ...known })
      .onConflict(row => row.column('id').doUpdateSet(known)),
    failure('ZeroVehicleIdCheck', 'Failed to store the vehicle of a job without one', 201, 'job-main'),
  )
}
