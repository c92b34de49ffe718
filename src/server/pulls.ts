import { session } from '@/device/stores'
import { wholeNumber } from '@/database/text'
import { chunkOf, endpoint, listOf, numberOf, recordOf, wholeListOf } from './endpoint'
import type * as records from './records'
import { callServer, type Call } from './transport'

type Parameter = 'syncDate' | 'lastUpdateDateTime' | 'policyCreatedOrLastUpdateDateTime'

/** Since-dates are milliseconds; 0 asks for everything. */
const since = (parameter: Parameter) => ({ fields: (date: number) => ({ [parameter]: new Date(date) }) })
const named = (location: string) => ['apicommon', location] as const

const list = <Row>(path: string, location: string, form?: Pick<Call, 'token' | 'answer'>) =>
  endpoint<Row[]>(path, named(location), { ...form, take: wholeListOf<Row> })

/** Whoever asks moves the date of the list on, so no value must not pass for nothing new. */
const listSince = <Row>(path: string, location: string, parameter: Parameter = 'syncDate', form?: Pick<Call, 'answer'>) =>
  endpoint<Row[], [date: number]>(path, named(location), { ...since(parameter), ...form, take: wholeListOf<Row> })

const fleetsSince = (location: string) =>
  endpoint<records.Fleet[], [date: number]>('/KorvelFleetAPI/LoadOwnedAndAccessibleNetworkFleets', named(location), {
    ...since('syncDate'), take: listOf<records.Fleet>,
  })

const dataSince = <Row>(path: string, location: string) =>
  endpoint<Row[], [date: number]>(path, named(location), { ...since('syncDate'), take: ({ Data }: { Data: Row[] | null }) => listOf(Data) })

const countSince = (path: string, location: string, parameter: Parameter = 'syncDate', form?: Pick<Call, 'answer'>) =>
  endpoint<number | null, [date: number]>(path, named(location), { ...since(parameter), ...form, take: numberOf })

const chunkSince = (path: string, location: string) =>
  endpoint<records.Policy[], [date: number, lastPolicyId: number]>(path, named(location), {
    fields: (date, lastPolicyId) => ({ lastUpdateDateTime: new Date(date), lastPolicyId, chunkSize: 10_000 }),
    take: chunkOf<records.Policy>,
  })

const marked = { answer: 'marked' } as const

// Tyre catalogue
export const CacheDataPull_TyreBrands = dataSince<records.TyreBrand>('/TabletAPI/GetBulkTyreBrands', 'TabletAPI/GetBulkTyreBrands_WithToken')
export const CacheDataPull_TyrePatterns = dataSince<records.TyrePattern>('/TabletAPI/GetBulkTyrePatterns', 'TabletAPI/GetBulkTyrePatterns_WithToken')
export const CacheDataPull_TyreSizes = dataSince<records.TyreSize>('/TabletAPI/GetBulkTyreSizes', 'TabletAPI/GetBulkTyreSizes_WithToken')
export const CacheDataPull_CommonSizeIds = list<{ TyreSizeId: number }>('/TabletAPI/GetCompanySizeFavourites', 'TabletAPI/GetCompanySizeFavorites')
export const CacheDataPull_CommonBrandIds = list<{ TyreBrandId: number }>('/TabletAPI/GetCompanyBrandFavourites', 'TabletAPI/GetCompanyBrandFavorites')
export const GetOtcTyreLinks = listSince<records.TyreProduct>('/KorvelAPI/GetUpdatedAndNewTyreProducts', 'GetOtcTyreLinks')

// Fleets, companies, locations
export const GetActiveFleets = fleetsSince('GetActiveFleets')
export const CacheDataPull_Fleets = fleetsSince('TabletAPI/LoadFleets')
export const GetDeactivatedFleets = listSince<number>('/TabletAPI/LoadDeactiveFleets', 'GetActiveAndDeactivatedFleets')
export const CacheDataPull_AccessibleLocations = list<records.FleetLocation>('/KorvelAPI/GetAllAccessibleFleetLocations', 'KorvelAPI/GetAllAccessibleFleetLocations')
export const CacheDataPull_GetCompanyLocations = list<unknown>('/KorvelAPI/GetAllAccessibleCompanyLocations', 'KorvelAPI/GetAllAccessibleCompanyLocations')
export const CacheDataPull_UsersCompanyDetails = endpoint<records.OwnCompany>('/KorvelAPI/GetMyCompanyDetails', named('CacheDataPull_UsersCompanyDetails'), {
  take: recordOf<records.OwnCompany>,
})

/** Without the user's own company. */
export const CacheDataPull_AccessibleCompanies = endpoint<records.ConnectedCompany[]>(
  '/KorvelAPI/GetAllConnectedCompanyDetails',
  named('CacheDataPull_AccessibleCompanies'),
  {
    take: (companies: records.ConnectedCompany[]) =>
      wholeListOf(companies).filter(({ companyId }) => companyId !== wholeNumber(session.get('usercompanyid'))),
  },
)

// Policies
export const CacheDataPull_CreatedPolicyDetails = chunkSince('/TabletAPI/GetPolicyDataCreatedAfterProvidedDatetimeChunk', 'CacheDataPull_CreatedPolicyDetails')
export const CacheDataPull_UpdatedPolicyDetails = chunkSince('/TabletAPI/GetPolicyDataLastUpdatedAfterProvidedDateTimeChunk', 'CacheDataPull_UpdatedPolicyDetails')
export const GetDeactivatedOrExpiredPolicies = endpoint<number[]>('/TabletAPI/GetExpiredAndDeactivatedPolicyData', named('GetDeactivatedOrExpiredPolicies'), {
  take: listOf<number>,
})
export const CacheDataPull_PolicyFleetLinks = listSince<records.PolicyFleetLink>('/KorvelAPI/GetPolicyFleetDetailsLastUpdatedOrCreatedAfterProvidedDateTime', 'CacheDataPull_PolicyFleetLinks', 'lastUpdateDateTime', marked)
export const GetDeactivatedPolicyFleetLinks = listSince<number>('/KorvelAPI/GetDeactivatedPolicyFleetsAfterProvidedDateTime', 'GetDeactivatedPolicyFleetLinks', 'lastUpdateDateTime', marked)

// Lists that are always pulled whole
export const CacheDataPull_WorkItemTypes = list<records.WorkItemType>('/TabletAPI/GetWorkItemTypes', 'TabletAPI/GetWorkItemTypes')
export const CacheDataPull_TyreRemovalReasons = list<records.RemovalReason>('/TabletAPI/GetRemovalReasons', 'TabletAPI/GetRemovalReasons')
export const CacheDataPull_CasingDestinations = list<records.CasingDestination>('/TabletAPI/GetCasingDestinations', 'TabletAPI/GetCasingDestinations')
export const CacheDataPull_JobTypes = list<records.JobType>('/KorvelAPI/GetKorvelJobTypes', 'KorvelAPI/GetKorvelJobTypes')
export const CacheDataPull_VehicleTypes = list<records.VehicleType>('/KorvelAPI/GetAllRelevantVehicleTypes', 'CacheDataPull_VehicleTypes')
export const GetStatusUpdateReasons = list<records.StatusReason>('/KorvelAPI/GetAllStatusReasons', 'GetStatusUpdateReasons')
export const GetKorvelRejectionReasons = list<records.RejectionType>('/TabletAPI/GetRejectionTypes', 'GetKorvelRejectionReasons', { token: null })
export const GetExtensionTypes = list<records.ExtensionType>('/KorvelAPI/GetExtensionTypes', 'GetExtensionTypes')
export const GetRiskAssessmentQuestions = list<records.RiskAssessmentQuestion>('/KorvelAPI/GetRiskAssessmentQuestions', 'GetRiskAssessmentQuestions')
export const GetRiskAssessmentQuestionJobTypes = list<records.RiskAssessmentQuestionJobType>('/KorvelAPI/GetRiskAssessmentJobTypeIdsByCompanyId', 'GetRiskAssessmentQuestionJobTypes')
export const GetTyreConditions = list<records.TyreCondition>('/KorvelAPI/GetKorvelTyreConditions', 'GetTyreConditions')
export const GetDamageReasons = list<records.DamageReason>('/KorvelAPI/GetKorvelDamageReasons', 'GetDamageReasons')
export const GetSiteConditions = list<records.SiteCondition>('/KorvelAPI/GetKorvelSiteConditions', 'GetSiteConditions')
export const GetKorvelWorkPriorities = list<records.WorkPriority>('/KorvelAPI/GetKorvelWorkPriorities', 'GetKorvelWorkPriorities')
export const GetRepairTypes = list<records.RepairType>('/Korvelapi/GetKorvelRepairTypes', 'GetRepairTypes')
export const GetKorvelFollowUpWorkOptions = list<records.FollowUpWorkOption>('/TabletAPI/GetKorvelFollowUpWorkOptions', 'GetKorvelFollowUpWorkOptions', marked)

// Counts of what is new, changed or withdrawn
export const CacheDataPull_CountOfNewFleets = countSince('/TabletAPI/LoadFleets_Count', 'TabletAPI/LoadFleets')
export const GetCountOfActiveFleets = countSince('/TabletAPI/LoadFleets_Count', 'GetCountOfActiveAndDeactivatedFleets')
export const GetCountOfDeactivatedFleets = countSince('/TabletAPI/LoadDeactiveFleets_Count', 'GetCountOfActiveAndDeactivatedFleets')
export const CacheDataPull_CountOfNewVehicles = countSince('/TabletAPI/GetAllVehicles_ForUserId_Count', 'TabletAPI/GetAllVehicles_ForUserId_Count')
export const GetCountOfVehicles = endpoint<number | null>('/TabletAPI/CacheVehicleData_Count', named('TabletAPI/GetAllVehicles_ForUserId'), { take: numberOf })
export const CacheDataPull_GetCountOfNewTyreSizes = countSince('/TabletAPI/GetBulkTyreSizes_Count', 'TabletAPI/GetBulkTyreSizes')
export const CacheDataPull_GetCountOfNewTyreBrands = countSince('/TabletAPI/GetBulkTyreBrands_Count', 'TabletAPI/GetBulkTyreBrands_Count')
export const CacheDataPull_GetCountOfNewTyrePatterns = countSince('/TabletAPI/GetBulkTyrePatterns_Count', 'TabletAPI/GetBulkTyrePatterns_Count')
export const GetOtcTyreLinksCount = countSince('/KorvelAPI/GetUpdatedAndNewTyreProductCount', 'GetOtcTyreLinks')
export const GetPolicyCount = countSince('/KorvelAPI/GetPolicyDataLastUpdatedOrCreatedAfterProvidedDateTime', 'GetPolicyCount', 'policyCreatedOrLastUpdateDateTime')
export const GetCountOfPolicyFleetLinks = countSince('/KorvelAPI/GetPolicyFleetDetailsLastUpdatedOrCreatedAfterProvidedDateTimeCount', 'GetCountOfPolicyFleetLinks', 'lastUpdateDateTime', marked)
export const GetCountOfPolicyFleetLinksToDelete = countSince('/KorvelAPI/GetDeactivatedPolicyFleetsAfterProvidedDateTimeCount', 'GetCountOfPolicyFleetLinksToDelete', 'lastUpdateDateTime', marked)

export const UpdateKorvelStock = (stockLevels: unknown) =>
  callServer<unknown>({ path: '/TabletAPI/UpdateCompanyStockLevel_ByUserId', form: 'address', body: stockLevels }, 'apicommon', 'UpdateKorvelStock')
