/*
 * Answers requests from sample data through a table that leads from each path to its endpoint.
 * Lists are put together from small wrappers: some decide which rows a request and its user get,
 * others turn those rows into a count, a chunk or an object with `Data`. The tables for jobs and
 * vehicles are made around one company, whose state they read and change, while `session` and
 * `reference` are made once, when the module loads, and serve every company. `sampleCompany` joins
 * the tables and puts the sign-in check before all but the public endpoints.
 */
import { changePassword, signOut, type Account, type UserEndpoint } from './accounts.ts'
import type { Asked, Endpoint } from './backOffice.ts'
import { Company } from './company.ts'
import { keepPushedJob } from './pushedJobs.ts'
import * as catalogue from './sample/catalogue.ts'
import { lastChange } from './sample/chance.ts'
import * as fleets from './sample/fleets.ts'
import * as lists from './sample/lists.ts'
import * as news from './sample/news.ts'
import { vehicleRecord } from './sample/vehicles.ts'
import { Warehouse } from './warehouse.ts'

/**
 * A list is a function and not an array, because its rows depend on the date in the request and on
 * the user. Wrappers can then be nested, as in `countOf(since(rows))`, and are worked out anew for
 * each request.
 */
type List<Row> = (asked: Asked, user: Account) => readonly Row[]

/** Gives the rows only to the sample user who always has news. */
const onlyNews =
  <Row>(rows: readonly Row[]): List<Row> =>
  (_, { hasNews }) =>
    hasNews ? rows : []

/** Gives the whole list, or only its news if the request names a date after the list's last change. */
const since =
  <Row>(rows: readonly Row[], newRows: readonly Row[] = []): List<Row> =>
  (asked, user) => {
    // Endpoints name their date differently, and the first of these names that is present counts.
    // Without a date the request counts as from 1970 and gets the whole list, as long as
    // `lastChange` is later.
    const { syncDate, lastUpdateDateTime, policyCreatedOrLastUpdateDateTime } = asked.query
    const date = new Date(syncDate ?? lastUpdateDateTime ?? policyCreatedOrLastUpdateDateTime ?? 0)
    // A date equal to `lastChange` already gets the news. So does text that is no date, since its
    // time is NaN and every comparison with NaN is false. A list without `newRows` is then empty
    // for everyone, and one with them is empty for users without `hasNews`.
    return date.getTime() < lastChange ? rows : onlyNews(newRows)(asked, user)
  }
/** Gives the list only if the company has one of these settings on. */
const forCompaniesWith =
  <Row>(rows: readonly Row[], ...names: (keyof typeof lists.companySettings)[]): List<Row> =>
  (_, { settings }) =>
    names.some(name => settings[name]) ? rows : []
/**
 * Counts by running the list itself for the same request and user. A count agrees with its list
 * only if both endpoints are given the same rows and the same wrappers, so change them in pairs.
 */
const countOf =
  <Row>(rows: List<Row>): UserEndpoint =>
  (asked, user) =>
    rows(asked, user).length
/**
 * Some endpoints answer with the rows inside an object and others with the bare array. This
 * changes only the shape, so it goes around the wrappers that choose the rows.
 */
const asData =
  <Row>(rows: List<Row>): UserEndpoint =>
  (asked, user) => ({ Data: rows(asked, user) })
/**
 * Hands out the same object for each request instead of a copy, so nothing that receives it may
 * change it.
 */
const always = (answer: unknown) => () => answer

/**
 * Pages by id and not by position: the caller sends the last id it has and gets the next rows
 * after it. With ids 1 to 5, a `lastPolicyId` of 2 and a `chunkSize` of 2 it gives 3 and 4. The
 * rows must be in rising order of id, or a caller that goes on from the last one would skip some.
 * If either field is missing, its number is NaN and the chunk is empty.
 */
const policyChunk =
  (rows: List<(typeof fleets.policies)[number]>): UserEndpoint =>
  (asked, user) =>
    rows(asked, user)
      .filter(({ PolicyId }) => PolicyId > Number(asked.query.lastPolicyId))
      .slice(0, Number(asked.query.chunkSize))

/**
 * Gives the setting for follow-up jobs under a second name as well, with the same value. The copy
 * leaves the shared sample fleet unchanged. Fleets in `news` aren't searched, and an id that isn't
 * found gives null.
 */
function fleetDetails({ query }: Asked) {
  const fleet = fleets.fleets.find(({ FleetId }) => FleetId === Number(query.fleetId))
  return fleet ? { ...fleet, FollowUpJobsEnabled: fleet.CreateFollowUpJobs } : null
}

/** The endpoints that need no sign-in. */
const publicEndpoints = (company: Company): Record<string, Endpoint> => ({
  '/TabletAPI/KorvelTabletLogin_WithLocking': asked => company.accounts.login(asked),
  '/TabletAPI/GetRejectionTypes': always(lists.rejectionTypes),
})

/**
 * None of these needs the company: what differs between users comes from the account that is
 * passed in. That is why one table can serve every company. The company id is the same for all
 * users, though their settings differ. For the vehicle check questions one of the two settings is
 * enough.
 */
const session: Record<string, UserEndpoint> = {
  '/TabletAPI/SignalHeartbeat': always(true),
  '/TabletAPI/KorvelTabletUserLogout': (_, user) => signOut(user),
  '/TabletAPI/GetUserDetails_WithToken': (_, { FirstName, LastName }) => ({
    FirstName,
    LastName,
    CompanyId: fleets.ownCompany.CompanyId,
  }),
  '/TabletAPI/GetCompanySettings': (_, { settings }) => settings,
  '/TabletAPI/UpdateUserPassword': changePassword,
  '/TabletAPI/UpdateTabletQueueStartDate': always(true),
  '/TabletAPI/UpdateTabletQueueEndDate': always(true),
  '/TabletAPI/NotifyDataDownloadComplete': always(true),
  '/TabletAPI/NotifyDataDownloadDeclined': always(true),
  '/TabletAPI/QueueUnlockStatus': always(false),
  '/TabletAPI/CacheKorvelQuestions': forCompaniesWith(
    lists.vehicleCheckQuestions,
    'ShowQuestions_Start',
    'ShowQuestions_End',
  ),
  '/TabletAPI/CreateKorvelAnswer': always(true),
  '/KorvelAPI/SaveRiskAssessmentAnswers': always(true),
  '/TabletAPI/UpdateCompanyStockLevel_ByUserId': always(true),
}

/**
 * The company keeps the rules, and a refusal it throws passes through to the caller: 404 for an
 * unknown job, 403 for a rejected one. Both endpoints that start a job share `createJob`, so a
 * repeated `jobCompositeId` gives the existing job through either. The ids of paused jobs leave
 * out audits and inspections, while the list of jobs on hold includes them. A cancelled job gets
 * status 15, which is neither to do nor begun, so it is no longer allocated.
 */
const jobs = (company: Company): Record<string, UserEndpoint> => ({
  '/TabletAPI/InitiateTabletJob': asked => company.createJob(asked),
  '/TabletAPI/InitiateTabletFleetAudit': asked => company.createJob(asked),
  '/TabletAPI/GetJobDetails_ForJobId': ({ query }) => company.job(query.jobId),
  '/TabletAPI/CompleteOrPauseJob': ({ body }) => keepPushedJob(company, body as Record<string, string>),
  '/KorvelAPI/GetAllPhotos_ForJobId': ({ query }) => ({ Data: company.photos.get(Number(query.jobId)) ?? [] }),
  '/TabletAPI/GetAllJobIDsOfPausedJobs': () => company.onHold().map(({ jobId }) => jobId),
  '/TabletAPI/GetAllJobsOnHold_NoTyres_ForFitterId': () => company.inStatus(9),
  '/TabletAPI/GetCountOfAvailableJobs': () => company.toDo().map(({ jobId }) => jobId),
  '/TabletAPI/GetAvailableJobs_ForFitterId': () => company.toDo(),
  '/KorvelAPI/JobAllocationCheck': ({ query }) => company.isAllocated(query.jobId),
  '/KorvelAPI/SetParentJobId': ({ query }) =>
    company.changeJob(query.jobId, { referralParentJobId: Number(query.parentJobId) }),
  '/KorvelAPI/CancelJob': ({ query }) => company.setStatus(query.jobId, 15),
  '/TabletAPI/PushStatusUpdate_JSON': ({ body }) => {
    // Both values arrive as text, and the company turns them into numbers. Unlike the other
    // changes of a job here, which read the query, this one reads the body.
    const { jobId, statusId } = body as Record<string, string>
    return company.setStatus(jobId, statusId)
  },
  '/TabletAPI/UpdateStatus_ReceivedByDevice_ForListOfJobs': always(true),
  '/TabletAPI/GetAllFleetAuditJobs_ForFitter': () => company.audits(),
  '/KorvelAPI/GetAllFleetAuditJobs_COUNT': () => company.openAudits().length,
})

/**
 * The three searches by name share `findVehicle`, but one of them answers a miss with `vehicleId`
 * 0 instead of null. `since(company.vehicles)` holds on to the array itself, so its count includes
 * vehicles made later, as long as they are pushed onto that array and it isn't replaced. Setting
 * the axle layout as text answers true for an unknown vehicle too, as the change then goes to an
 * empty object, while sending a list of axles for one is refused with 400.
 */
const vehicles = (company: Company): Record<string, UserEndpoint> => ({
  '/KorvelAPI/GetVehicleDetails': ({ query }) => {
    // A missing id becomes NaN, which equals no id, so it ends in null like an unknown one.
    const vehicle = company.vehicle(query.vehicleId)
    return vehicle ? vehicleRecord(vehicle) : null
  },
  '/KorvelAPI/GetVehicleDetails_ForVRM': asked => company.findVehicle(asked) ?? { vehicleId: 0 },
  '/TabletAPI/GetVehicle_ForVrmOrFleetNumber': asked => company.findVehicle(asked),
  '/TabletAPI/GetVehicle_ForVrmAndFleetNumber': asked => company.findVehicle(asked),
  '/TabletAPI/CacheVehicleData_Chunk': asked => company.vehicleChunk(asked),
  '/TabletAPI/CacheVehicleData_Count': () => company.vehicles.length,
  '/TabletAPI/GetAllVehicles_ForUserId_Count': countOf(since(company.vehicles)),
  '/KorvelAPI/UpdateVehicleOsvAxleConfig': ({ query }) =>
    Boolean(Object.assign(company.vehicle(query.vehicleId) ?? {}, { OsvAxleConfig: query.osvAxleConfig ?? null })),
  '/TabletAPI/UpdateListOfAxleDetails': asked => company.changeAxles(asked),
  '/TabletAPI/CreateVehicle': asked => company.createVehicle(asked),
  '/TabletAPI/ChangeJobVehicle': ({ query }) => company.changeVehicle(query.jobId, query.vehicleId),
  '/TabletAPI/FixCompletedJobWithZeroVehicleId': asked => company.repairJob(asked),
  '/KorvelFleetAPI/LoadFleetDetails': fleetDetails,
})

/**
 * These rows are shared by all companies and outlive a reset, so no endpoint may change them.
 * Paths are looked up exactly as written, capitals included, so `/Korvelapi/` and `/KorvelAPI/`
 * are different. The count of policies covers all rows for the date, not one chunk, so that a
 * caller can tell how much there is to fetch.
 */
const reference: Record<string, UserEndpoint> = {
  '/TabletAPI/GetBulkTyreBrands': asData(since(catalogue.brands)),
  '/TabletAPI/GetBulkTyreBrands_Count': countOf(since(catalogue.brands)),
  '/TabletAPI/GetBulkTyrePatterns': asData(since(catalogue.patterns)),
  '/TabletAPI/GetBulkTyrePatterns_Count': countOf(since(catalogue.patterns)),
  '/TabletAPI/GetBulkTyreSizes': asData(since(catalogue.sizes, news.sizes)),
  '/TabletAPI/GetBulkTyreSizes_Count': countOf(since(catalogue.sizes, news.sizes)),
  '/TabletAPI/GetCompanySizeFavourites': always(catalogue.favouriteSizes),
  '/TabletAPI/GetCompanyBrandFavourites': always(catalogue.favouriteBrands),
  '/KorvelAPI/GetUpdatedAndNewTyreProducts': since(catalogue.products, news.products),
  '/KorvelAPI/GetUpdatedAndNewTyreProductCount': countOf(since(catalogue.products, news.products)),
  '/KorvelFleetAPI/LoadOwnedAndAccessibleNetworkFleets': since(fleets.fleets, news.fleets),
  '/TabletAPI/LoadFleets_Count': countOf(since(fleets.fleets, news.fleets)),
  '/TabletAPI/LoadDeactiveFleets': onlyNews(news.deactivatedFleets),
  '/TabletAPI/LoadDeactiveFleets_Count': countOf(onlyNews(news.deactivatedFleets)),
  '/KorvelAPI/GetAllAccessibleFleetLocations': always(fleets.locations),
  '/KorvelAPI/GetAllAccessibleCompanyLocations': always(fleets.locations),
  '/KorvelAPI/GetAllConnectedCompanyDetails': always(fleets.companies),
  '/KorvelAPI/GetMyCompanyDetails': always(fleets.ownCompany),
  '/TabletAPI/GetPolicyDataCreatedAfterProvidedDatetimeChunk': policyChunk(since(fleets.policies, news.policies)),
  '/TabletAPI/GetPolicyDataLastUpdatedAfterProvidedDateTimeChunk': always([]),
  '/KorvelAPI/GetPolicyDataLastUpdatedOrCreatedAfterProvidedDateTime': countOf(since(fleets.policies, news.policies)),
  '/TabletAPI/GetExpiredAndDeactivatedPolicyData': always([]),
  '/KorvelAPI/GetPolicyFleetDetailsLastUpdatedOrCreatedAfterProvidedDateTime': since(
    fleets.policyLinks,
    news.policyLinks,
  ),
  '/KorvelAPI/GetPolicyFleetDetailsLastUpdatedOrCreatedAfterProvidedDateTimeCount': countOf(
    since(fleets.policyLinks, news.policyLinks),
  ),
  '/KorvelAPI/GetDeactivatedPolicyFleetsAfterProvidedDateTime': onlyNews(news.deactivatedPolicyLinks),
  '/KorvelAPI/GetDeactivatedPolicyFleetsAfterProvidedDateTimeCount': countOf(onlyNews(news.deactivatedPolicyLinks)),
  '/TabletAPI/GetWorkItemTypes': always(lists.workItemTypes),
  '/TabletAPI/GetRemovalReasons': always(lists.removalReasons),
  '/TabletAPI/GetCasingDestinations': always(lists.casingDestinations),
  '/KorvelAPI/GetKorvelJobTypes': always(lists.jobTypes),
  '/KorvelAPI/GetAllStatusReasons': forCompaniesWith(lists.statusReasons, 'AdditionalStatusUpdates'),
  '/KorvelAPI/GetAllRelevantVehicleTypes': forCompaniesWith(lists.vehicleTypes, 'EnableVehicleTypes'),
  '/KorvelAPI/GetExtensionTypes': always(lists.extensionTypes),
  '/KorvelAPI/GetRiskAssessmentQuestions': forCompaniesWith(lists.riskQuestions, 'RiskAssessmentEnabled'),
  '/KorvelAPI/GetRiskAssessmentJobTypeIdsByCompanyId': forCompaniesWith(
    lists.riskQuestionJobTypes,
    'RiskAssessmentEnabled',
  ),
  '/KorvelAPI/GetKorvelTyreConditions': always(lists.tyreConditions),
  '/KorvelAPI/GetKorvelDamageReasons': always(lists.damageReasons),
  '/KorvelAPI/GetKorvelSiteConditions': always(lists.siteConditions),
  '/KorvelAPI/GetKorvelWorkPriorities': always(lists.workPriorities),
  '/Korvelapi/GetKorvelRepairTypes': always(lists.repairTypes),
  '/TabletAPI/GetKorvelFollowUpWorkOptions': always(lists.followUpOptions),
}

/** Gives the endpoints by path, with fresh sample data. */
export function sampleCompany(vehicleCount = 5000): Record<string, Endpoint> {
  // Jobs, vehicles and the warehouse must all get this one object. With a company each, a vehicle
  // made through one endpoint would be unknown to the others, and a sign-in would not count for
  // all of them.
  const company = new Company(vehicleCount)
  // If two tables had the same path, the later one would win without any warning.
  const signedIn = {
    ...session,
    ...jobs(company),
    ...vehicles(company),
    ...reference,
    ...new Warehouse(company).endpoints,
  }
  // The account is looked up for each request and not once, as signing in and out changes who
  // holds a token. It is an argument of the call, so a refusal with 401 comes before the endpoint
  // has run and nothing has been changed.
  const guardedEndpoints = Object.entries(signedIn).map(([path, answer]): [string, Endpoint] => [
    path,
    asked => answer(asked, company.accounts.holderOf(asked)),
  ])
  // Signing in has to stay outside the check, since a user who isn't signed in has no valid token
  // yet. The guarded endpoints come last, so a path in both tables would need a sign-in.
  return { ...publicEndpoints(company), ...Object.fromEntries(guardedEndpoints) }
}
