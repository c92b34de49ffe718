/*
 * Defines the calls that fetch reference data and the counts of changed data from the server. A
 * few builders join a path, a log location, the fields to send and a take function that turns the
 * answer into the result, and each export is one such call, built when the module loads. Calls
 * made by a "Since" builder take a date in milliseconds and send it as a Date, while those made by
 * list send no date. The interfaces describe the rows to the compiler alone; no code here compares
 * a row with them.
 */
import { session } from '@/device/stores'
import { wholeNumber } from '@/database/text'
import { chunkOf, endpoint, listOf, numberOf, recordOf, wholeListOf } from './endpoint'
import { type Call } from './transport'

// The records as the server sends them
export interface TyreBrand {
  id: number
  name: string
}
/**
 * A row may come without a short form or a brand, so code that groups patterns by brand has to
 * allow for null.
 */
export interface TyrePattern {
  id: number
  pattern: string
  pattern_Short: string | null
  tireBrandId: number | null
}
export interface TyreSize {
  id: number
  size: string
  sizeKey_2: string | null
}

export interface TyreProduct {
  Id: number
  /** Brand, pattern and size ids, load index, speed rating, remould and obsolete. */
  b: number
  p: number
  s: number
  l: string
  v: string
  r: boolean
  o: boolean
  Ipc: string | null
}

export interface Fleet {
  FleetId: number
  FleetName: string | null
  FleetCode: string | null
  CompanyId: number
  Active: boolean
  OnStop: boolean
  CreateFollowUpJobs: boolean
  ThirdPartyFleetId: number | null
  VehicleCreationAllowed: boolean
}

/**
 * CreatedDate is text and not a Date, so it must be converted before any date arithmetic.
 */
export interface FleetLocation {
  FleetLocationId: number
  Address1: string | null
  Address2: string | null
  City: string | null
  CompanyId: number
  CountryId: number
  CountryName: string | null
  County: string | null
  CreatedBy: number
  CreatedDate: string
  LocationName: string | null
  Postcode: string | null
  TelephoneNumber: string | null
  FleetId: number | null
}

/**
 * Holds the same two facts as OwnCompany, but with keys that begin in lower case. The keys must
 * match the JSON letter for letter, or the fields would read as undefined.
 */
interface ConnectedCompany {
  companyId: number
  companyName: string
}
interface OwnCompany {
  CompanyId: number
  CompanyName: string
}

export interface Policy {
  PolicyId: number
  FleetId: number
  PolicyName: string | null
  PolicyContent: string | null
  LastModifiedDate: string | null
  StartDate: string | null
  EndDate: string | null
  CompanyId: number
}
/**
 * One row ties one policy to one fleet. PolicyMapId identifies the row itself, so it must not be
 * confused with either of the two ids it joins.
 */
export interface PolicyFleetLink {
  PolicyMapId: number
  PolicyId: number
  FleetId: number
}

/**
 * The text columns that several lists share. Any of them can be null, even the plain Description,
 * so whoever shows one needs a fallback.
 */
export interface Described {
  Description: string | null
  Description_de: string | null
  Description_es: string | null
  Description_fr: string | null
  Description_se: string | null
  Description_it: string | null
}
export interface WorkItemType extends Described {
  WorkTypeId: number
  ClassificationId: number
}
export interface RemovalReason extends Described {
  RemovalReasonIndexId: number
}
export interface CasingDestination extends Described {
  CasingDestinationId: number
}
/**
 * AllowsComment may be absent altogether, so a reader meets undefined as well as false. The two
 * extra texts belong to this list alone and are not part of Described.
 */
export interface RejectionType extends Described {
  RejectionTypeId: number
  AllowsComment?: boolean
  Description_cz: string | null
  Description_pl: string | null
}

export interface JobType {
  JobTypeId: number
  Description: string
}
export interface StatusReason {
  ReasonId: number
  ReasonName: string
  AssociatedStatusTypeId: number
}
/**
 * The Record part admits further columns whose names are not known here, each holding text or a
 * number. The two named columns keep their narrower types through the intersection.
 */
export type VehicleType = { VehicleTypeId: number; VehicleTypeName: string } & Record<string, string | number>
export interface ExtensionType {
  ExtensionTypeId: number
  ExtensionType: string
}

export interface RiskAssessmentQuestion {
  RiskAssessmentQuestionId: number
  Content: string
  Type: number
  IsMandatory: boolean
  IsYesValid: boolean
  IsNoValid: boolean
  ParentQuestionId: number | null
}
/**
 * One row for each pairing, so a question can occur with several job types and a job type with
 * several questions.
 */
export interface RiskAssessmentQuestionJobType {
  RiskAssessmentQuestionId: number
  JobTypeId: number
}

export interface TyreCondition {
  KorvelTyreConditionId: number
  Condition: string
}
export interface DamageReason {
  KorvelDamageReasonId: number
  Reason: string
}
export interface SiteCondition {
  KorvelSiteConditionId: number
  Condition: string
}
export interface WorkPriority {
  WorkPriorityId: number
  Name: string
}
export interface RepairType {
  KorvelRepairTypeId: number
  RepairType: string
}
export interface FollowUpWorkOption {
  KorvelFollowUpWorkOptionId: number
  Name: string
}

/**
 * The endpoints expect the date under different names. The union lets the compiler reject a
 * misspelt one, which would otherwise go out as an unknown field.
 */
type Parameter = 'syncDate' | 'lastUpdateDateTime' | 'policyCreatedOrLastUpdateDateTime'

/** Callers give the date in milliseconds; 0 asks for everything. */
const dateField = (parameter: Parameter) => ({ fields: (date: number) => ({ [parameter]: new Date(date) }) })
/**
 * Without "as const" the type would widen to string[], and both the length of the pair and the
 * literal 'apicommon' would be lost to the compiler.
 */
const loggedAs = (location: string) => ['apicommon', location] as const

/**
 * For lists that are fetched without a date. take stands after the spread, so no option can
 * replace it, and the Pick type keeps callers to the token and the form of the answer.
 */
const list = <Row>(path: string, location: string, options?: Pick<Call, 'token' | 'answer'>) =>
  endpoint<Row[]>(path, loggedAs(location), { ...options, take: wholeListOf<Row> })

/**
 * The caller stores the date of the question. So null must not pass for "nothing new", which is an empty list or no
 * content.
 */
const listSince = <Row>(
  path: string,
  location: string,
  parameter: Parameter = 'syncDate',
  options?: Pick<Call, 'answer'>,
) =>
  endpoint<Row[], [date: number]>(path, loggedAs(location), {
    ...dateField(parameter),
    ...options,
    // With no content the answer is not looked at, and the result is an empty list. Anything else,
    // null included, goes to wholeListOf. The order matters: tested the other way round, an answer
    // without content would be judged as a missing list.
    take: (answer: Row[] | null, hasNoContent) => (hasNoContent ? [] : wholeListOf(answer)),
  })

/**
 * Takes the answer with listOf and has no branch of its own for an answer without content, unlike
 * listSince.
 */
const fleetsSince = (location: string) =>
  endpoint<Fleet[], [date: number]>('/KorvelFleetAPI/LoadOwnedAndAccessibleNetworkFleets', loggedAs(location), {
    ...dateField('syncDate'),
    take: listOf<Fleet>,
  })

/**
 * For endpoints that wrap their rows in an object, as in { Data: [row, row] }, instead of sending
 * a bare list.
 */
const dataSince = <Row>(path: string, location: string) =>
  endpoint<Row[], [date: number]>(path, loggedAs(location), {
    ...dateField('syncDate'),
    // A null answer gives undefined here and a null Data gives null, so listOf has to deal with
    // both. Without the question mark a null answer would throw a TypeError before listOf is
    // reached.
    take: (answer: { Data: Row[] | null } | null) => listOf(answer?.Data),
  })

/**
 * The result can be null, which is not the same as 0. A caller that tests it with "!count" would
 * treat a missing count as "nothing new".
 */
const countSince = (
  path: string,
  location: string,
  parameter: Parameter = 'syncDate',
  options?: Pick<Call, 'answer'>,
) =>
  endpoint<number | null, [date: number]>(path, loggedAs(location), {
    ...dateField(parameter),
    ...options,
    take: numberOf,
  })

/**
 * Policies come in pieces, so one call need not bring them all.
 */
const chunkSince = (path: string, location: string) =>
  endpoint<Policy[], [date: number, lastPolicyId: number]>(path, loggedAs(location), {
    // The date sets where the search starts and lastPolicyId how far the caller has come. With at
    // most 10,000 policies asked for at a time, 25,000 of them would need at least three calls.
    fields: (date, lastPolicyId) => ({ lastUpdateDateTime: new Date(date), lastPolicyId, chunkSize: 10_000 }),
    take: chunkOf<Policy>,
  })

/**
 * "as const" keeps the literal type 'marked'. As a plain string it would not fit a field that
 * takes a fixed set of words.
 */
const marked = { answer: 'marked' } as const

// Tyre catalogue
export const CacheDataPull_TyreBrands = dataSince<TyreBrand>(
  '/TabletAPI/GetBulkTyreBrands',
  'TabletAPI/GetBulkTyreBrands_WithToken',
)
export const CacheDataPull_TyrePatterns = dataSince<TyrePattern>(
  '/TabletAPI/GetBulkTyrePatterns',
  'TabletAPI/GetBulkTyrePatterns_WithToken',
)
export const CacheDataPull_TyreSizes = dataSince<TyreSize>(
  '/TabletAPI/GetBulkTyreSizes',
  'TabletAPI/GetBulkTyreSizes_WithToken',
)
/**
 * The rows carry an id and no text, so they are of use only together with the sizes pulled above.
 * The path and the log location spell the last word differently, which matters when searching the
 * log.
 */
export const CacheDataPull_CommonSizeIds = list<{ TyreSizeId: number }>(
  '/TabletAPI/GetCompanySizeFavourites',
  'TabletAPI/GetCompanySizeFavorites',
)
export const CacheDataPull_CommonBrandIds = list<{ TyreBrandId: number }>(
  '/TabletAPI/GetCompanyBrandFavourites',
  'TabletAPI/GetCompanyBrandFavorites',
)
/**
 * Passes no parameter name, so the date goes out as syncDate.
 */
export const GetOtcTyreLinks = listSince<TyreProduct>('/KorvelAPI/GetUpdatedAndNewTyreProducts', 'GetOtcTyreLinks')

// Fleets, companies, locations
export const GetActiveFleets = fleetsSince('GetActiveFleets')
/**
 * Gives bare numbers and not Fleet records, so the caller can match them by id alone. Failures are
 * logged under a location that differs from the name of the constant.
 */
export const GetDeactivatedFleets = listSince<number>('/TabletAPI/LoadDeactiveFleets', 'GetActiveAndDeactivatedFleets')
export const CacheDataPull_AccessibleLocations = list<FleetLocation>(
  '/KorvelAPI/GetAllAccessibleFleetLocations',
  'KorvelAPI/GetAllAccessibleFleetLocations',
)
/**
 * The answer is a single record and not a list, hence recordOf and no list builder.
 */
export const CacheDataPull_UsersCompanyDetails = endpoint<OwnCompany>(
  '/KorvelAPI/GetMyCompanyDetails',
  loggedAs('CacheDataPull_UsersCompanyDetails'),
  {
    take: recordOf<OwnCompany>,
  },
)

/** Leaves out the user's own company. */
export const CacheDataPull_AccessibleCompanies = endpoint<ConnectedCompany[]>(
  '/KorvelAPI/GetAllConnectedCompanyDetails',
  loggedAs('CacheDataPull_AccessibleCompanies'),
  {
    // wholeListOf comes first, so that filter runs on a real list. The id from the session is
    // turned into a number because !== does not convert: the text '12' would differ from the
    // companyId 12, and the user's own company would stay in. The session is read when an answer
    // arrives, not when the module loads, so the user of that moment counts.
    take: (companies: ConnectedCompany[]) =>
      wholeListOf(companies).filter(({ companyId }) => companyId !== wholeNumber(session.get('usercompanyid'))),
  },
)

// Policies
export const CacheDataPull_CreatedPolicyDetails = chunkSince(
  '/TabletAPI/GetPolicyDataCreatedAfterProvidedDatetimeChunk',
  'CacheDataPull_CreatedPolicyDetails',
)
/**
 * Sends the same three fields as the pull of created policies. Only the path and the log location
 * differ.
 */
export const CacheDataPull_UpdatedPolicyDetails = chunkSince(
  '/TabletAPI/GetPolicyDataLastUpdatedAfterProvidedDateTimeChunk',
  'CacheDataPull_UpdatedPolicyDetails',
)
/**
 * Needs no date and gives bare numbers, so each call asks for the full set and not for what has
 * changed since the last one.
 */
export const GetDeactivatedOrExpiredPolicies = endpoint<number[]>(
  '/TabletAPI/GetExpiredAndDeactivatedPolicyData',
  loggedAs('GetDeactivatedOrExpiredPolicies'),
  {
    take: listOf<number>,
  },
)
/**
 * The parameter name has to be written out, both because this endpoint does not use the default
 * and because the options come after it.
 */
export const CacheDataPull_PolicyFleetLinks = listSince<PolicyFleetLink>(
  '/KorvelAPI/GetPolicyFleetDetailsLastUpdatedOrCreatedAfterProvidedDateTime',
  'CacheDataPull_PolicyFleetLinks',
  'lastUpdateDateTime',
  marked,
)
/**
 * Uses the same parameter and answer form as the pull of links, but its rows are numbers and not
 * PolicyFleetLink records.
 */
export const GetDeactivatedPolicyFleetLinks = listSince<number>(
  '/KorvelAPI/GetDeactivatedPolicyFleetsAfterProvidedDateTime',
  'GetDeactivatedPolicyFleetLinks',
  'lastUpdateDateTime',
  marked,
)

// Lists that are always pulled whole
export const CacheDataPull_WorkItemTypes = list<WorkItemType>(
  '/TabletAPI/GetWorkItemTypes',
  'TabletAPI/GetWorkItemTypes',
)
export const CacheDataPull_TyreRemovalReasons = list<RemovalReason>(
  '/TabletAPI/GetRemovalReasons',
  'TabletAPI/GetRemovalReasons',
)
export const CacheDataPull_CasingDestinations = list<CasingDestination>(
  '/TabletAPI/GetCasingDestinations',
  'TabletAPI/GetCasingDestinations',
)
export const CacheDataPull_JobTypes = list<JobType>('/KorvelAPI/GetKorvelJobTypes', 'KorvelAPI/GetKorvelJobTypes')
export const CacheDataPull_VehicleTypes = list<VehicleType>(
  '/KorvelAPI/GetAllRelevantVehicleTypes',
  'CacheDataPull_VehicleTypes',
)
export const GetStatusUpdateReasons = list<StatusReason>('/KorvelAPI/GetAllStatusReasons', 'GetStatusUpdateReasons')
/**
 * The one list here that sets the token. The others leave the key out, and so leave the choice to
 * the code beneath. An explicit null is not the same as a key that is absent.
 */
export const GetKorvelRejectionReasons = list<RejectionType>(
  '/TabletAPI/GetRejectionTypes',
  'GetKorvelRejectionReasons',
  { token: null },
)
export const GetExtensionTypes = list<ExtensionType>('/KorvelAPI/GetExtensionTypes', 'GetExtensionTypes')
export const GetRiskAssessmentQuestions = list<RiskAssessmentQuestion>(
  '/KorvelAPI/GetRiskAssessmentQuestions',
  'GetRiskAssessmentQuestions',
)
export const GetRiskAssessmentQuestionJobTypes = list<RiskAssessmentQuestionJobType>(
  '/KorvelAPI/GetRiskAssessmentJobTypeIdsByCompanyId',
  'GetRiskAssessmentQuestionJobTypes',
)
export const GetTyreConditions = list<TyreCondition>('/KorvelAPI/GetKorvelTyreConditions', 'GetTyreConditions')
export const GetDamageReasons = list<DamageReason>('/KorvelAPI/GetKorvelDamageReasons', 'GetDamageReasons')
export const GetSiteConditions = list<SiteCondition>('/KorvelAPI/GetKorvelSiteConditions', 'GetSiteConditions')
export const GetKorvelWorkPriorities = list<WorkPriority>(
  '/KorvelAPI/GetKorvelWorkPriorities',
  'GetKorvelWorkPriorities',
)
export const GetRepairTypes = list<RepairType>('/Korvelapi/GetKorvelRepairTypes', 'GetRepairTypes')
export const GetKorvelFollowUpWorkOptions = list<FollowUpWorkOption>(
  '/TabletAPI/GetKorvelFollowUpWorkOptions',
  'GetKorvelFollowUpWorkOptions',
  marked,
)

// Counts of what is new, changed or withdrawn
export const CacheDataPull_CountOfNewFleets = countSince('/TabletAPI/LoadFleets_Count', 'TabletAPI/LoadFleets')
export const GetCountOfDeactivatedFleets = countSince(
  '/TabletAPI/LoadDeactiveFleets_Count',
  'GetCountOfActiveAndDeactivatedFleets',
)
export const CacheDataPull_CountOfNewVehicles = countSince(
  '/TabletAPI/GetAllVehicles_ForUserId_Count',
  'TabletAPI/GetAllVehicles_ForUserId_Count',
)
/**
 * Takes no date, unlike the count of new vehicles above, so it is built on endpoint directly and
 * not with countSince.
 */
export const GetCountOfVehicles = endpoint<number | null>(
  '/TabletAPI/CacheVehicleData_Count',
  loggedAs('TabletAPI/GetAllVehicles_ForUserId'),
  { take: numberOf },
)
export const CacheDataPull_GetCountOfNewTyreSizes = countSince(
  '/TabletAPI/GetBulkTyreSizes_Count',
  'TabletAPI/GetBulkTyreSizes',
)
export const CacheDataPull_GetCountOfNewTyreBrands = countSince(
  '/TabletAPI/GetBulkTyreBrands_Count',
  'TabletAPI/GetBulkTyreBrands_Count',
)
export const CacheDataPull_GetCountOfNewTyrePatterns = countSince(
  '/TabletAPI/GetBulkTyrePatterns_Count',
  'TabletAPI/GetBulkTyrePatterns_Count',
)
/**
 * Logs under the same location as GetOtcTyreLinks, so an entry with that name may come from the
 * count or from the pull.
 */
export const GetOtcTyreLinksCount = countSince('/KorvelAPI/GetUpdatedAndNewTyreProductCount', 'GetOtcTyreLinks')
/**
 * The only call that sends the date under this longest name. One date covers both created and
 * changed policies here, whereas the pulls ask for the two separately.
 */
export const GetPolicyCount = countSince(
  '/KorvelAPI/GetPolicyDataLastUpdatedOrCreatedAfterProvidedDateTime',
  'GetPolicyCount',
  'policyCreatedOrLastUpdateDateTime',
)
/**
 * Parameter name and answer form match those of CacheDataPull_PolicyFleetLinks, so both can be
 * called with the same date. The next count pairs with GetDeactivatedPolicyFleetLinks in the same
 * way.
 */
export const GetCountOfPolicyFleetLinks = countSince(
  '/KorvelAPI/GetPolicyFleetDetailsLastUpdatedOrCreatedAfterProvidedDateTimeCount',
  'GetCountOfPolicyFleetLinks',
  'lastUpdateDateTime',
  marked,
)
export const GetCountOfPolicyFleetLinksToDelete = countSince(
  '/KorvelAPI/GetDeactivatedPolicyFleetsAfterProvidedDateTimeCount',
  'GetCountOfPolicyFleetLinksToDelete',
  'lastUpdateDateTime',
  marked,
)
