import { Refusal, type Asked, type Endpoint } from './backOffice.ts'
import { Company, sampleToken, sampleUser } from './company.ts'
import * as catalogue from './sample/catalogue.ts'
import { changed } from './sample/chance.ts'
import * as fleets from './sample/fleets.ts'
import * as lists from './sample/lists.ts'
import { vehicleRecord } from './sample/vehicles.ts'

const held = ({ query, body }: Asked) => query.token ?? (body as { token?: string } | null)?.token

/** All of a list, or nothing for a date after its last change. */
const since = <Row>(rows: readonly Row[]) => ({ query }: Asked) =>
  new Date(query.syncDate ?? query.lastUpdateDateTime ?? query.policyCreatedOrLastUpdateDateTime ?? 0).getTime() < changed ? rows : []
const count = <Row>(rows: (asked: Asked) => readonly Row[]) => (asked: Asked) => rows(asked).length
const data = <Row>(rows: (asked: Asked) => readonly Row[]) => (asked: Asked) => ({ Data: rows(asked) })
const always = (answer: unknown) => () => answer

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
  '/TabletAPI/GetAllJobIDsOfPausedJobs': () => company.onHold().map(({ jobId }) => jobId),
  '/TabletAPI/GetAllJobsOnHold_NoTyres_ForFitterId': () => company.inStatus(9),
  '/TabletAPI/GetCountOfAvailableJobs': () => company.toDo().map(({ jobId }) => jobId),
  '/TabletAPI/GetAvailableJobs_ForFitterId': () => company.toDo(),
  '/KorvelAPI/JobAllocationCheck': ({ query }) => company.isAllocated(query.jobId),
  '/KorvelAPI/SetParentJobId': ({ query }) => company.changeJob(query.jobId, { referralParentJobId: Number(query.parentJobId) }),
  '/KorvelAPI/CancelJob': ({ query }) => company.setStatus(query.jobId, 15),
  '/TabletAPI/PushStatusUpdate_JSON': ({ body }) => {
    const { jobId, statusId } = body as Record<string, string>
    return company.setStatus(jobId, statusId)
  },
  '/TabletAPI/UpdateStatus_ReceivedByDevice_ForListOfJobs': always(true),
  '/TabletAPI/GetAllFleetAuditJobs_ForFitter': () => company.audits(),
  '/KorvelAPI/GetAllFleetAuditJobs_COUNT': () => company.openAudits().length,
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
  '/TabletAPI/ChangeJobVehicle': ({ query }) => company.changeVehicle(query.jobId, query.vehicleId),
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
      if (!company.signedIn || held(asked) !== sampleToken) throw new Refusal(401, 'Invalid token')
      return endpoint(asked)
    },
  ])
  return { ...open(company), ...Object.fromEntries(guarded) }
}
