import { Refusal, type Asked, type Endpoint } from './backOffice.ts'
import * as catalogue from './sample/catalogue.ts'
import { changed } from './sample/chance.ts'
import * as fleets from './sample/fleets.ts'
import { sampleJobs, type SampleJob } from './sample/jobs.ts'
import * as lists from './sample/lists.ts'
import { axlesOf, sampleVehicles, vehicleRecord, type SampleVehicle } from './sample/vehicles.ts'

export const sampleUser = { name: 'sam.hartley', password: 'tyres', FirstName: 'Sam', LastName: 'Hartley' }

/** The middle part of a token tells who holds it. */
export const sampleToken = `sample.${btoa(JSON.stringify({ userId: 1 }))}.token`

type Body = Record<string, string | undefined>

const held = ({ query, body }: Asked) => query.token ?? (body as { token?: string } | null)?.token
const same = (first: string | null | undefined, second: string | null | undefined) => first?.toUpperCase() === second?.toUpperCase()

/** All of a list, or nothing for a date after its last change. */
const since = <Row>(rows: readonly Row[]) => ({ query }: Asked) =>
  new Date(query.syncDate ?? query.lastUpdateDateTime ?? query.policyCreatedOrLastUpdateDateTime ?? 0).getTime() < changed ? rows : []
const count = <Row>(rows: (asked: Asked) => readonly Row[]) => (asked: Asked) => rows(asked).length
const data = <Row>(rows: (asked: Asked) => readonly Row[]) => (asked: Asked) => ({ Data: rows(asked) })
const always = (answer: unknown) => () => answer

/** What the server keeps of what it is told. */
class Company {
  password = sampleUser.password
  /** The device that the account is bound to. */
  device: string | null = null
  readonly vehicles: SampleVehicle[]
  readonly jobs: SampleJob[]
  readonly photos = new Map<number, unknown[]>()

  constructor(vehicles: number) {
    this.vehicles = sampleVehicles(vehicles)
    this.jobs = sampleJobs(this.vehicles)
  }

  login({ body }: Asked) {
    const { userName, password, deviceUUID } = body as Body
    if (!same(userName, sampleUser.name) || password !== this.password) throw new Refusal(401, 'Wrong user name or password')
    if (this.device && this.device !== deviceUUID) throw new Refusal(409, this.device)
    this.device = deviceUUID ?? null
    return sampleToken
  }

  logout() {
    this.device = null
    return true
  }

  changePassword({ body }: Asked) {
    const { oldPassword, newPassword, newPasswordConfirmation } = body as Body
    const refuse = (ExceptionMessage: string) => {
      throw new Refusal(400, JSON.stringify({ Message: 'An error has occurred.', ExceptionMessage }))
    }
    if (oldPassword !== this.password) refuse('The old password is wrong.')
    if (!newPassword || newPassword !== newPasswordConfirmation) refuse('The new passwords differ.')
    this.password = newPassword!
    return 'Password changed'
  }

  job(id: unknown): SampleJob {
    const job = this.jobs.find(({ jobId }) => jobId === Number(id))
    if (!job) throw new Refusal(404, 'No such job')
    return job
  }

  inStatus = (...statuses: number[]) => this.jobs.filter(({ jobStatusId }) => statuses.includes(jobStatusId))
  audits = () => this.jobs.filter(({ jobTypeId }) => jobTypeId === 4 || jobTypeId === 5)

  createJob({ query }: Asked) {
    const made = this.jobs.find(job => query.jobCompositeId && job.externalJobId === query.jobCompositeId)
    const jobId = made?.jobId ?? Math.max(...this.jobs.map(({ jobId }) => jobId)) + 1
    const vehicle = this.vehicles.find(({ VehicleId }) => VehicleId === Number(query.vehicleId))
    if (!made) {
      this.jobs.push({
        ...this.jobs[0]!, jobId, companyJobId: jobId - 49_000, jobTypeId: Number(query.jobTypeId), jobStatusId: 8,
        fleetId: Number(query.fleetId), vehicleId: Number(query.vehicleId), vehicleVRM: vehicle?.RegistrationNumber ?? '',
        location: query.location ?? '', startedDate: query.startedDate ?? '', TabletInitiatedJob: true, workItemList: [],
        InspectionLocationId: Number(query.InspectionLocationId ?? -1), referralParentJobId: 0,
        externalJobId: (query.jobCompositeId ?? null) as null,
      })
    }
    return { KorvelUniqueJobId: jobId, JobSeedId: jobId - 49_000 }
  }

  changeJob(id: unknown, change: Partial<SampleJob>) {
    Object.assign(this.job(id), change)
    return true
  }

  /** A fitter status says where the fitter is, not how far the job has come. */
  setStatus({ body }: Asked) {
    const { jobId, statusId } = body as Body
    const status = Number(statusId)
    return status >= 23 && status <= 25 ? Boolean(this.job(jobId)) : this.changeJob(jobId, { jobStatusId: status })
  }

  vehicle = (id: unknown) => this.vehicles.find(({ VehicleId }) => VehicleId === Number(id))

  findVehicle({ query }: Asked) {
    const name = query.vehicleVrmOrFleetNumber ?? query.vrm
    const byFleetNumber = query.matchOnFleetNumber
    const vehicle = this.vehicles.find(({ RegistrationNumber, FleetNumber, FleetId }) =>
      (!query.fleetId || FleetId === Number(query.fleetId)) &&
      ((byFleetNumber !== 'true' && same(RegistrationNumber, name)) || (byFleetNumber !== 'false' && same(FleetNumber, name))))
    return vehicle ? vehicleRecord(vehicle) : null
  }

  vehicleChunk({ body }: Asked) {
    const { lastVehicleId, chunkSize } = body as Body
    const start = this.vehicles.findIndex(({ VehicleId }) => VehicleId > Number(lastVehicleId))
    return start < 0 ? [] : this.vehicles.slice(start, start + Number(chunkSize))
  }

  /** Makes the vehicle that a completed job lacks, with room for the positions worked at. */
  repairJob({ query }: Asked) {
    const positions = (query.workpositions ?? '').split(',').filter(Boolean)
    const axles = Math.max(1, ...positions.map(position => position.charCodeAt(0) - 64))
    const vehicle = {
      ...this.vehicles[0]!, VehicleId: this.vehicles.at(-1)!.VehicleId + 1, RegistrationNumber: query.vrmOrFleetNumber ?? '',
      FleetId: Number(query.fleetId), OsvAxleConfig: `2S;${'4D;'.repeat(axles - 1)}`,
    }
    this.vehicles.push(vehicle)
    this.changeJob(query.jobId, { vehicleId: vehicle.VehicleId, vehicleVRM: vehicle.RegistrationNumber })
    return { ...vehicleRecord(vehicle), axles: axlesOf(vehicle.VehicleId, vehicle.OsvAxleConfig) }
  }
}

const policyChunk = (rows: (asked: Asked) => readonly (typeof fleets.policies)[number][]) => (asked: Asked) =>
  rows(asked).filter(({ PolicyId }) => PolicyId > Number(asked.query.lastPolicyId)).slice(0, Number(asked.query.chunkSize))

function fleetDetails({ query }: Asked) {
  const fleet = fleets.fleets.find(({ FleetId }) => FleetId === Number(query.fleetId))
  return fleet ? { ...fleet, FollowUpJobsEnabled: fleet.CreateFollowUpJobs } : null
}

/** Where anybody may ask. */
const open = (company: Company): Record<string, Endpoint> => ({
  '/TabletAPI/KorvelTabletLogin_WithLocking': asked => company.login(asked),
  '/TabletAPI/GetRejectionTypes': always(lists.rejectionTypes),
})

const session = (company: Company): Record<string, Endpoint> => ({
  '/TabletAPI/SignalHeartbeat': always(true),
  '/TabletAPI/KorvelTabletUserLogout': () => company.logout(),
  '/TabletAPI/GetUserDetails_WithToken': always({ ...sampleUser, CompanyId: fleets.ownCompany.CompanyId, password: undefined }),
  '/TabletAPI/GetCompanySettings': always(lists.companySettings),
  '/TabletAPI/UpdateUserPassword': asked => company.changePassword(asked),
  '/TabletAPI/UpdateTabletQueueStartDate': always(true),
  '/TabletAPI/UpdateTabletQueueEndDate': always(true),
  '/TabletAPI/NotifyDataDownloadComplete': always(true),
  '/TabletAPI/NotifyDataDownloadDeclined': always(true),
  '/TabletAPI/QueueUnlockStatus': always(false),
  '/TabletAPI/CacheKorvelQuestions': always(lists.vehicleCheckQuestions),
  '/TabletAPI/CreateKorvelAnswer': always(true),
  '/KorvelAPI/SaveRiskAssessmentAnswers': always(true),
  '/TabletAPI/UpdateCompanyStockLevel_ByUserId': always(true),
})

const jobs = (company: Company): Record<string, Endpoint> => ({
  '/TabletAPI/InitiateTabletJob': asked => company.createJob(asked),
  '/TabletAPI/InitiateTabletFleetAudit': asked => company.createJob(asked),
  '/TabletAPI/GetJobDetails_ForJobId': ({ query }) => company.job(query.jobId),
  '/KorvelAPI/GetAllPhotos_ForJobId': ({ query }) => ({ Data: company.photos.get(Number(query.jobId)) ?? [] }),
  '/TabletAPI/GetAllJobIDsOfPausedJobs': () => company.inStatus(9).map(({ jobId }) => jobId),
  '/TabletAPI/GetAllJobsOnHold_NoTyres_ForFitterId': () => company.inStatus(9),
  '/TabletAPI/GetCountOfAvailableJobs': () => company.inStatus(1, 4).map(({ jobId }) => jobId),
  '/TabletAPI/GetAvailableJobs_ForFitterId': () => company.inStatus(1, 4).filter(({ jobTypeId }) => jobTypeId < 4 || jobTypeId === 6),
  '/KorvelAPI/JobAllocationCheck': ({ query }) => company.inStatus(1, 4, 8, 9).some(({ jobId }) => jobId === Number(query.jobId)),
  '/KorvelAPI/SetParentJobId': ({ query }) => company.changeJob(query.jobId, { referralParentJobId: Number(query.parentJobId) }),
  '/KorvelAPI/CancelJob': ({ query }) => company.changeJob(query.jobId, { jobStatusId: 15 }),
  '/TabletAPI/PushStatusUpdate_JSON': asked => company.setStatus(asked),
  '/TabletAPI/UpdateStatus_ReceivedByDevice_ForListOfJobs': always(true),
  '/TabletAPI/GetAllFleetAuditJobs_ForFitter': () => company.audits(),
  '/KorvelAPI/GetAllFleetAuditJobs_COUNT': () => company.audits().length,
})

const vehicles = (company: Company): Record<string, Endpoint> => ({
  '/KorvelAPI/GetVehicleDetails': ({ query }) => {
    const vehicle = company.vehicle(query.vehicleId)
    return vehicle ? vehicleRecord(vehicle) : null
  },
  '/KorvelAPI/GetVehicleDetails_ForVRM': asked => company.findVehicle(asked) ?? { vehicleId: 0 },
  '/TabletAPI/GetVehicle_ForVrmOrFleetNumber': asked => company.findVehicle(asked),
  '/TabletAPI/GetVehicle_ForVrmAndFleetNumber': asked => company.findVehicle(asked),
  '/TabletAPI/CacheVehicleData_Chunk': asked => company.vehicleChunk(asked),
  '/TabletAPI/CacheVehicleData_Count': () => company.vehicles.length,
  '/TabletAPI/GetAllVehicles_ForUserId_Count': asked => since(company.vehicles)(asked).length,
  '/KorvelAPI/UpdateVehicleOsvAxleConfig': ({ query }) =>
    Boolean(Object.assign(company.vehicle(query.vehicleId) ?? {}, { OsvAxleConfig: query.osvAxleConfig ?? null })),
  '/TabletAPI/ChangeJobVehicle': ({ query }) =>
    company.changeJob(query.jobId, { vehicleId: Number(query.vehicleId), vehicleVRM: company.vehicle(query.vehicleId)?.RegistrationNumber ?? '' }),
  '/TabletAPI/FixCompletedJobWithZeroVehicleId': asked => company.repairJob(asked),
  '/KorvelFleetAPI/LoadFleetDetails': fleetDetails,
})

const reference: Record<string, Endpoint> = {
  '/TabletAPI/GetBulkTyreBrands': data(since(catalogue.brands)),
  '/TabletAPI/GetBulkTyreBrands_Count': count(since(catalogue.brands)),
  '/TabletAPI/GetBulkTyrePatterns': data(since(catalogue.patterns)),
  '/TabletAPI/GetBulkTyrePatterns_Count': count(since(catalogue.patterns)),
  '/TabletAPI/GetBulkTyreSizes': data(since(catalogue.sizes)),
  '/TabletAPI/GetBulkTyreSizes_Count': count(since(catalogue.sizes)),
  '/TabletAPI/GetCompanySizeFavourites': always(catalogue.favouriteSizes),
  '/TabletAPI/GetCompanyBrandFavourites': always(catalogue.favouriteBrands),
  '/KorvelAPI/GetUpdatedAndNewTyreProducts': since(catalogue.products),
  '/KorvelAPI/GetUpdatedAndNewTyreProductCount': count(since(catalogue.products)),
  '/KorvelFleetAPI/LoadOwnedAndAccessibleNetworkFleets': since(fleets.fleets),
  '/TabletAPI/LoadFleets_Count': count(since(fleets.fleets)),
  '/TabletAPI/LoadDeactiveFleets': always([]),
  '/TabletAPI/LoadDeactiveFleets_Count': always(0),
  '/KorvelAPI/GetAllAccessibleFleetLocations': always(fleets.locations),
  '/KorvelAPI/GetAllAccessibleCompanyLocations': always(fleets.locations),
  '/KorvelAPI/GetAllConnectedCompanyDetails': always(fleets.companies),
  '/KorvelAPI/GetMyCompanyDetails': always(fleets.ownCompany),
  '/TabletAPI/GetPolicyDataCreatedAfterProvidedDatetimeChunk': policyChunk(since(fleets.policies)),
  '/TabletAPI/GetPolicyDataLastUpdatedAfterProvidedDateTimeChunk': always([]),
  '/KorvelAPI/GetPolicyDataLastUpdatedOrCreatedAfterProvidedDateTime': count(since(fleets.policies)),
  '/TabletAPI/GetExpiredAndDeactivatedPolicyData': always([]),
  '/KorvelAPI/GetPolicyFleetDetailsLastUpdatedOrCreatedAfterProvidedDateTime': since(fleets.policyLinks),
  '/KorvelAPI/GetPolicyFleetDetailsLastUpdatedOrCreatedAfterProvidedDateTimeCount': count(since(fleets.policyLinks)),
  '/KorvelAPI/GetDeactivatedPolicyFleetsAfterProvidedDateTime': always([]),
  '/KorvelAPI/GetDeactivatedPolicyFleetsAfterProvidedDateTimeCount': always(0),
  '/TabletAPI/GetWorkItemTypes': always(lists.workItemTypes),
  '/TabletAPI/GetRemovalReasons': always(lists.removalReasons),
  '/TabletAPI/GetCasingDestinations': always(lists.casingDestinations),
  '/KorvelAPI/GetKorvelJobTypes': always(lists.jobTypes),
  '/KorvelAPI/GetAllStatusReasons': always(lists.statusReasons),
  '/KorvelAPI/GetAllRelevantVehicleTypes': always(lists.vehicleTypes),
  '/KorvelAPI/GetExtensionTypes': always(lists.extensionTypes),
  '/KorvelAPI/GetRiskAssessmentQuestions': always(lists.riskQuestions),
  '/KorvelAPI/GetRiskAssessmentJobTypeIdsByCompanyId': always(lists.riskQuestionJobTypes),
  '/KorvelAPI/GetKorvelTyreConditions': always(lists.tyreConditions),
  '/KorvelAPI/GetKorvelDamageReasons': always(lists.damageReasons),
  '/KorvelAPI/GetKorvelSiteConditions': always(lists.siteConditions),
  '/KorvelAPI/GetKorvelWorkPriorities': always(lists.workPriorities),
  '/Korvelapi/GetKorvelRepairTypes': always(lists.repairTypes),
  '/TabletAPI/GetKorvelFollowUpWorkOptions': always(lists.followUpOptions),
}

/** The endpoints by path, over sample data as new. */
export function sampleCompany(vehicleCount = 5000): Record<string, Endpoint> {
  const company = new Company(vehicleCount)
  const signedIn = { ...session(company), ...jobs(company), ...vehicles(company), ...reference }
  const guarded = Object.entries(signedIn).map(([path, endpoint]): [string, Endpoint] => [
    path,
    asked => {
      if (held(asked) !== sampleToken) throw new Refusal(401, 'Invalid token')
      return endpoint(asked)
    },
  ])
  return { ...open(company), ...Object.fromEntries(guarded) }
}
