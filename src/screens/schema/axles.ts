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
  /**
   * No id is given twice. That of a stored axle is its place on the vehicle before the changes, which tells the letter
   * that its work has.
   */
  id: number
  axleType?: AxleType
  numWheels: number
}

/** The axles as the fitter wants them, from front to rear. The fields are plain data, since a draft stores them. */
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

const notChecked = (description: string) => failure('button_remove on click', description, 204, 'schema')

/** Gives the ids of all jobs of the current vehicle, also of those that have ended. */
export async function CheckJobsForVehicle(on: Queries = database): Promise<string[]> {
  const jobs = await all(
    on
      .selectFrom('jobs')
      .select('id')
      .where(sql`cast(vehicleid as text)`, '=', String(currentJob().vehicle?.vehicleId)),
    notChecked('Failed to check for axles'),
  )
  return jobs.map(({ id }) => id)
}

/** Gives those of the jobs that have work on the axle. */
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
    notChecked('Failed to check for workitems'),
  )
  return [...new Set(work.map(({ jobid }) => jobid!))]
}
