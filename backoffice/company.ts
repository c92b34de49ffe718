import { Accounts } from './accounts.ts'
import { Refusal, type Asked } from './backOffice.ts'
import { plainJob, sampleJobs, statusOf, type SampleJob } from './sample/jobs.ts'
import { samplePhotos } from './sample/photos.ts'
import {
  layoutOf,
  layoutWith,
  ownerOf,
  sampleVehicles,
  vehicleRecord,
  type SampleVehicle,
  type SentAxle,
} from './sample/vehicles.ts'

type Body = Record<string, string | undefined>

const isSameName = (first: string | null | undefined, second: string | null | undefined) =>
  first?.toUpperCase() === second?.toUpperCase()

const statusesToDo = [1, 4, 23, 24, 25, 26]
const statusesBegun = [8, 9, 10]
const Audit = 4
const Inspection = 5
const Rejected = 6

/** The company's jobs, vehicles and accounts. They start as sample data, and keep what devices send. */
export class Company {
  readonly accounts = new Accounts()
  readonly vehicles: SampleVehicle[]
  readonly jobs: SampleJob[]
  readonly photos: Map<number, unknown[]>
  /**
   * The jobs that were made on devices, by the id that they had there. A request that comes again finds its job here.
   */
  private readonly jobsOfDevices = new Map<string, SampleJob>()

  private lastWorkItemId: number

  constructor(vehicles: number) {
    this.vehicles = sampleVehicles(vehicles)
    this.jobs = sampleJobs(this.vehicles)
    this.photos = samplePhotos(this.jobs)
    this.lastWorkItemId = Math.max(
      ...this.jobs.flatMap(({ workItemList }) => workItemList.map(({ WorkItemId }) => WorkItemId)),
    )
  }

  /** Counts on, so that the id of deleted work is never given again. */
  readonly nextWorkItemId = () => ++this.lastWorkItemId

  job(id: unknown): SampleJob {
    const job = this.jobs.find(({ jobId }) => jobId === Number(id))
    if (!job) throw new Refusal(404, 'No such job')
    if (job.jobStatusId === Rejected) throw new Refusal(403, 'Not your job')
    return job
  }

  inStatus = (...statuses: number[]) => this.jobs.filter(({ jobStatusId }) => statuses.includes(jobStatusId))
  audits = () =>
    this.jobs.filter(
      ({ jobTypeId, jobStatusId }) => (jobTypeId === Audit || jobTypeId === Inspection) && jobStatusId !== Rejected,
    )
  openAudits = () => this.inStatus(1, 9).filter(({ jobTypeId }) => jobTypeId === Audit)
  /** Leaves out the audits and their inspections, which have a list of their own. */
  private inStatusWithoutAudits = (...statuses: number[]) =>
    this.inStatus(...statuses).filter(({ jobTypeId }) => jobTypeId !== Audit && jobTypeId !== Inspection)
  toDo = () => this.inStatusWithoutAudits(...statusesToDo)
  onHold = () => this.inStatusWithoutAudits(9)
  isAllocated = (id: unknown) =>
    this.inStatus(...statusesToDo, ...statusesBegun).some(({ jobId }) => jobId === Number(id))

  createJob({ query }: Asked) {
    const { jobCompositeId = '', location = '', startedDate = '', InspectionLocationId = -1 } = query
    let job = this.jobsOfDevices.get(jobCompositeId)
    if (!job) {
      job = {
        ...plainJob(
          this.jobs.at(-1)!.jobId + 1,
          Number(query.jobTypeId),
          8,
          Number(query.fleetId),
          this.vehicle(query.vehicleId),
        ),
        location,
        startedDate,
        lastModifiedDate: startedDate,
        TabletInitiatedJob: true,
        InspectionLocationId: Number(InspectionLocationId),
      }
      this.jobs.push(job)
      if (jobCompositeId) this.jobsOfDevices.set(jobCompositeId, job)
    }
    return { KorvelUniqueJobId: job.jobId, JobSeedId: job.companyJobId }
  }

  changeJob(id: unknown, change: Partial<SampleJob>) {
    Object.assign(this.job(id), change)
    return true
  }

  setStatus = (id: unknown, status: unknown) => this.changeJob(id, statusOf(Number(status)))

  vehicle = (id: unknown) => this.vehicles.find(({ VehicleId }) => VehicleId === Number(id))

  /** The form has one field for each axle, which holds the axle as JSON. */
  changeAxles({ body }: Asked) {
    const { vehicleId, 'axleConfigList[]': axles = [] } = body as {
      vehicleId: string
      'axleConfigList[]'?: string | string[]
    }
    const vehicle = this.vehicle(vehicleId)
    if (!vehicle) throw new Refusal(400, 'No such vehicle')
    vehicle.OsvAxleConfig = layoutOf([axles].flat().map(axle => JSON.parse(axle) as SentAxle))
    return true
  }

  /**
   * Looks for the name in one fleet, or in all where `fleetId` is empty. `byFleetNumber` is "true" for the fleet number
   * alone, "false" for the registration alone, and empty for both.
   */
  private findByName(name = '', fleetId = '', byFleetNumber = '') {
    return this.vehicles.find(
      ({ RegistrationNumber, FleetNumber, FleetId }) =>
        (!fleetId || FleetId === Number(fleetId)) &&
        ((byFleetNumber !== 'true' && isSameName(RegistrationNumber, name)) ||
          (byFleetNumber !== 'false' && isSameName(FleetNumber, name))),
    )
  }

  findVehicle({ query }: Asked) {
    const name = query.vehicleVrmOrFleetNumber ?? query.vrm
    const vehicle = this.findByName(name, query.fleetId, query.matchOnFleetNumber)
    return vehicle ? vehicleRecord(vehicle) : null
  }

  vehicleChunk({ body }: Asked) {
    const { lastVehicleId, chunkSize } = body as Body
    const start = this.vehicles.findIndex(({ VehicleId }) => VehicleId > Number(lastVehicleId))
    return start < 0 ? [] : this.vehicles.slice(start, start + Number(chunkSize))
  }

  /** Finds or makes the vehicle of a job that was completed without one. */
  repairJob({ query }: Asked) {
    const { jobId, vrmOrFleetNumber, fleetId, workpositions = '' } = query
    const vehicle =
      this.findByName(vrmOrFleetNumber, fleetId) ??
      this.makeVehicle(vrmOrFleetNumber ?? '', Number(fleetId), { OsvAxleConfig: layoutWith(workpositions) })
    this.changeVehicle(jobId, vehicle.VehicleId)
    return vehicleRecord(vehicle)
  }

  /** Makes the vehicle as the fitter has entered it. Nobody knows its axles yet. */
  createVehicle({ query }: Asked) {
    const { vrm = '', fleetId, fleetNumber = '', isTrailer, make = '' } = query
    return this.makeVehicle(vrm, Number(fleetId), {
      FleetNumber: fleetNumber,
      Make: make,
      IsTrailer: isTrailer === 'true',
    }).VehicleId
  }

  private makeVehicle(RegistrationNumber: string, FleetId: number, known: Partial<SampleVehicle>): SampleVehicle {
    const vehicle = {
      VehicleId: this.vehicles.at(-1)!.VehicleId + 1,
      RegistrationNumber,
      Make: '',
      FleetId,
      ...ownerOf(FleetId),
      FleetNumber: null,
      IsTrailer: false,
      OsvAxleConfig: null,
      LocationId: null,
      LastInspectedDate: null,
      ...known,
    }
    this.vehicles.push(vehicle)
    return vehicle
  }

  changeVehicle = (jobId: unknown, vehicleId: unknown) =>
    this.changeJob(jobId, {
      vehicleId: Number(vehicleId),
      vehicleVRM: this.vehicle(vehicleId)?.RegistrationNumber ?? '',
    })
}
