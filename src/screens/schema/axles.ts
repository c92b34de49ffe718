import { sql } from 'kysely'
import { database, type Queries } from '@/database/connection'
import { failure } from '@/database/log'
import { all } from '@/database/query'
import { currentJob } from '@/jobs/currentJob'
import type { AxleType } from '@/vehicles/axleConfig'
import { axleLetter } from '@/vehicles/wheelPositions'

export interface ChosenAxle {
  axleType: AxleType
  numWheels: number
}

export interface EditedAxle {
  /** Never given twice: whatever has gone since, that of a stored axle tells the letter that its work has. */
  id: number
  axleType?: AxleType
  numWheels: number
}

/** The axles as the fitter wants them, from the front. Plain fields, as a draft keeps them. */
export class EditedAxles {
  list: EditedAxle[] = []
  nextId = 0

  AddNewAxle(axleType: AxleType | undefined, numWheels: number) {
    this.list.push({ id: this.nextId++, axleType, numWheels })
  }

  UpdateAxle(id: number, axleType: AxleType, numWheels: number) {
    const place = this.placeOf(id)
    if (place >= 0) this.list[place] = { id, axleType, numWheels }
  }

  remove(id: number) {
    const place = this.placeOf(id)
    if (place >= 0) this.list.splice(place, 1)
  }

  private placeOf(id: number) {
    return this.list.findIndex(axle => axle.id === id)
  }
}

const unchecked = (description: string) => failure('button_remove on click', description, 204, 'schema')

/** Sent ones too. */
export const CheckJobsForVehicle = async (on: Queries = database): Promise<string[]> =>
  (
    await all(
      on
        .selectFrom('jobs')
        .select('id')
        .where(sql`cast(vehicleid as text)`, '=', String(currentJob().vehicle?.vehicleId)),
      unchecked('Failed to check for axles'),
    )
  ).map(({ id }) => id)

/** The jobs, of those given, that have work on the axle. */
export async function CheckForWorkitems(
  jobIds: readonly string[],
  axleId: number,
  on: Queries = database,
): Promise<string[]> {
  const work = await all(
    on
      .selectFrom('workitems')
      .select('jobid')
      .where('jobid', 'in', jobIds)
      .where('wheelposition', '<>', 'UNASSIGNED')
      .where(sql`substr(wheelposition, 1, 1)`, '=', axleLetter(axleId))
      .orderBy('id'),
    unchecked('Failed to check for workitems'),
  )
  return [...new Set(work.map(({ jobid }) => jobid!))]
}
