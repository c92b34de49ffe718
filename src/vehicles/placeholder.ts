import { database } from '@/database/connection'
import { failure } from '@/database/log'
import { run } from '@/database/query'
import { encodeText, type Id } from '@/database/text'

/** The id in jobs that have no vehicle. */
export const placeholder = '0'

/**
 * All jobs without a vehicle share one row in its place. Call this before you open such a job: the row takes its
 * registration and fleet.
 */
export async function ZeroVehicleIdCheck(vehicleId: Id, vrm: string | null, fleetid: Id) {
  if (String(vehicleId) !== placeholder) return
  const registration = vrm === null ? null : encodeText(vrm)
  const values = { vrm: registration, fleetid: fleetid as number | null, fleetnumber: registration }
  await run(
    database
      .insertInto('cache_vehicledata')
      .values({ id: placeholder, ...values })
      .onConflict(row => row.column('id').doUpdateSet(values)),
    failure('ZeroVehicleIdCheck', 'Failed to store the vehicle of a job without one', 201, 'job-main'),
  )
}
