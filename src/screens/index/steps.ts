import { UpdateCache_GetLastUpdatedDate, UpdateCache_UpdateLastDeletedDate, type DatedTable } from '@/database/dating'
import { progress } from '@/database/progress'
import { CacheFleetAuditsOnHold } from '@/audits/onHold'
import { UpdateCache_TyreBrandData, UpdateCache_TyrePatternData, UpdateCache_TyreSizeData } from '@/reference/catalogue'
import * as choices from '@/reference/choices'
import {
  UpdateCache_CasingDestinations,
  UpdateCache_TyreRemovalReasons,
  UpdateCache_WorkItemTypes,
} from '@/reference/descriptions'
import { UpdateCache_CommonBrands, UpdateCache_CommonSizes } from '@/reference/favourites'
import { RemoveDeactivatedFleets, UpdateCachedFleets } from '@/reference/fleets'
import { CacheJobTypes } from '@/reference/jobTypes'
import { StoreCompanyDetails, StoreLocations } from '@/reference/places'
import * as policies from '@/reference/policies'
import { DownloadProductLinks } from '@/reference/products'
import { DownloadRiskAssessmentQuestions } from '@/reference/riskAssessment'
import { GetVehicleCheckQuestions } from '@/reference/vehicleCheck'
import { StoreStatusUpdateReasons, StoreVehicleTypes } from '@/reference/vehicleTypes'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import * as pulls from '@/server/pulls'
import * as warehouse from '@/server/stock'
import { UpdateCache_AncillaryStock } from '@/stock/addOnItems'
import { InsertCasingStockIds, InsertOstivCustomerDetails, InsertWmsCasingDestinations } from '@/stock/casings'
import { UpdateCache_VehicleAxleData } from '@/vehicles/axles'
import { UpdateCache_VehicleData } from '@/vehicles/cache'
import type { CountName, Counts } from './newDataCounts'
import type { SignInScreen, SignInTexts } from './signInScreen'

export interface Download {
  /** The first on the device, the refresh of a later sign-in, or the new data that the person has accepted. */
  kind: 'first' | 'refresh' | 'accepted'
  settings: CompanySettings
  counts: Counts
  screen: SignInScreen
}

export interface Step {
  /** Whether there is anything to do; always where it is left out. */
  runs?: (download: Download) => boolean
  /** Shown while it runs. */
  text?: (download: Download) => string | null
  /** None where the step only shows a text. */
  work?: (download: Download) => Promise<unknown>
  /** The download goes on without it. */
  optional?: true
}

const says = (text: keyof SignInTexts): Step => ({ text: ({ screen }) => screen.texts[text] })

/** A short list that takes the place of the stored one. What the person accepts follows a refresh that has had it. */
const list = <Row>(
  text: string,
  pull: () => Promise<Row[]>,
  write: (rows: Row[]) => Promise<unknown>,
  used: (settings: CompanySettings) => boolean = () => true,
): Step => ({
  runs: ({ kind, settings }) => kind !== 'accepted' && used(settings),
  text: () => text,
  work: async () => write(await pull()),
})

/** Without it work goes on until the next sign-in. */
const optional = (step: Step): Step => ({ ...step, optional: true })

type Counted = 'fleets' | 'vehicles' | 'tyrebrands' | 'tyrepatterns' | 'tyresizes'

const countedText = (name: Counted, count: number | null, { kind, screen: { texts } }: Download) => {
  const text = kind === 'first' ? texts[`progress_cache${name}_initial`] : texts[`progress_cache${name}`]
  return count === null ? text : `${text} (${count} Items)`
}

/** A long list, of which only what has changed is fetched. */
const changed = (
  name: Counted,
  count: CountName,
  table: DatedTable,
  write: (since: number, completeRefresh: boolean) => Promise<void>,
): Step => ({
  runs: ({ counts }) => counts[count] !== 0,
  text: download => countedText(name, download.counts[count], download),
  work: async () => write(await UpdateCache_GetLastUpdatedDate(table), false),
})

/** The company's favourites of a list that has just been brought up to date. */
const favourites = (count: CountName, work: () => Promise<void>): Step => ({
  runs: ({ kind, counts }) => kind !== 'accepted' || counts[count] !== 0,
  work,
  optional: true,
})

/** Vehicles and their axles are stored together. */
const downloadVehicles = ({ screen: { texts } }: Download, storeAxles: Parameters<typeof UpdateCache_VehicleData>[1]) =>
  UpdateCache_VehicleData(
    {
      count: texts.language_vehicledownloadcount,
      downloaded: texts.language_vehicledatadownloaded,
      processing: texts.language_processing_vehicledata,
    },
    storeAxles,
  )

async function refreshVehicles(download: Download) {
  if (!(await download.screen.askToRefreshVehicles())) return
  const count = await pulls.GetCountOfVehicles()
  if (count === 0) return
  progress.value = countedText('vehicles', count, download)
  await downloadVehicles(download, (axles, tx) => UpdateCache_VehicleAxleData(axles, true, tx))
}

export const steps = {
  // Long lists
  Cache_DeleteDeactivatedFleets: {
    runs: ({ counts }) => counts.numberOfDeactivatedFleets !== 0,
    text: ({ kind }) => (kind === 'first' ? null : 'Deleting deactivated fleet data...'),
    async work({ kind }) {
      // A device that has no fleets yet has none to remove.
      const isNew = kind === 'first' && !(await UpdateCache_GetLastUpdatedDate('cache_fleetdata'))
      await (isNew ? UpdateCache_UpdateLastDeletedDate(Date.now(), 'cache_fleetdata') : RemoveDeactivatedFleets())
    },
    optional: true,
  },
  CacheFleetDetails: changed('fleets', 'numberOfNewFleets', 'cache_fleetdata', UpdateCachedFleets),
  CacheVehicleDetails: {
    runs: ({ kind, counts }) => kind === 'first' && counts.numberOfNewVehicles !== 0,
    text: download => countedText('vehicles', download.counts.numberOfNewVehicles, download),
    work: download => downloadVehicles(download, (axles, tx) => UpdateCache_VehicleAxleData(axles, false, tx)),
  },
  SignInCacheVehicleData: { work: refreshVehicles },
  sayBrands: says('progress_cachetyrebrands'),
  CacheTyreBrandData: changed('tyrebrands', 'numberOfNewTyreBrands', 'cache_tyrebranddata', UpdateCache_TyreBrandData),
  CacheTyrePatternData: changed(
    'tyrepatterns',
    'numberOfNewTyrePatterns',
    'cache_tyrepatterndata',
    UpdateCache_TyrePatternData,
  ),
  CacheTyreSizeData: changed('tyresizes', 'numberOfNewTyreSizes', 'cache_tyresizedata', UpdateCache_TyreSizeData),
  UpdateCache_CommonBrands: favourites('numberOfNewTyreBrands', UpdateCache_CommonBrands),
  UpdateCache_CommonSizes: favourites('numberOfNewTyreSizes', UpdateCache_CommonSizes),
  CacheOtcLinks: {
    runs: ({ kind, counts }) => kind === 'first' || counts.numberOfNewOtcLinks !== 0,
    text: ({ kind }) => (kind === 'first' ? 'Caching OTC Links...' : null),
    work: async ({ kind }) =>
      DownloadProductLinks(kind === 'first' ? 0 : await UpdateCache_GetLastUpdatedDate('cache_otclinks')),
  },
  /** An upgrade of the database can have forgotten them. */
  CacheOtcLinks_Upgrade: {
    async work() {
      if (await UpdateCache_GetLastUpdatedDate('cache_otclinks')) return
      progress.value = 'Caching OTC Links...'
      await DownloadProductLinks(0)
    },
  },

  // Policies
  Cache_PolicyDetails: {
    runs: ({ kind, counts }) => kind === 'first' || counts.numberOfNewOrUpdatedPolicyDetails !== 0,
    text: ({ kind }) => (kind === 'first' ? policies.cachingPolicies : null),
    work: ({ kind }) => (kind === 'first' ? policies.PolicyDetailsInitialInstall() : policies.Update_PolicyDetails()),
  },
  Cache_DeleteDeactivatedPolicyFleetLinks: {
    // The first download stores all links anew.
    runs: ({ kind, counts }) => kind !== 'first' && counts.policyFleetLinksToDeleteCount !== 0,
    text: () => 'Deleting Deactivated Policy Fleet Links',
    work: policies.RemoveDeactivatedPolicyFleetLinks,
    optional: true,
  },
  Cache_PolicyFleetLinks: {
    runs: ({ kind, counts }) => kind === 'first' || counts.policyFleetLinkCount !== 0,
    text: ({ kind }) => (kind === 'first' ? 'Caching policy fleet links...' : null),
    work: ({ kind }) =>
      kind === 'first' ? policies.PolicyFleetLinksInitialInstall() : policies.Update_PolicyFleetLinks(),
  },

  // Short lists, each whole
  Cache_Locations: { text: ({ screen }) => screen.texts.language_cachelocations, work: StoreLocations },
  Cache_ConnectedCompanyDetails: {
    text: ({ screen }) => screen.texts.language_cachecompanydata,
    work: StoreCompanyDetails,
  },
  CacheChecklistQuestions: {
    runs: ({ settings }) => settings.ShowQuestions_Start === true || settings.ShowQuestions_End === true,
    text: () => 'Caching Checklist Questions',
    work: GetVehicleCheckQuestions,
  },
  CacheStatusUpdateReasons: {
    runs: ({ settings }) => settings.AdditionalStatusUpdates === true,
    text: ({ screen }) => screen.texts.language_cachestatusupdatereasons,
    work: async () => StoreStatusUpdateReasons(await pulls.GetStatusUpdateReasons()),
  },
  StoreVehicleTypes: {
    runs: ({ settings }) => settings.EnableVehicleTypes === true,
    text: ({ screen }) => screen.texts.language_cachevehicletypes,
    async work() {
      const types = await pulls.CacheDataPull_VehicleTypes()
      if (types.length) await StoreVehicleTypes(types)
    },
  },
  Cache_FollowUpWorkOptions: {
    text: () => 'Caching Follow Up Work Options...',
    work: async () => choices.CacheFollowUpWorkOptions(await pulls.GetKorvelFollowUpWorkOptions()),
  },
  CacheRejectionReasons: list(
    'Caching Rejection Reasons...',
    pulls.GetKorvelRejectionReasons,
    choices.UpdateCache_RejectionReasons,
  ),
  CacheExtensionTypes: list('Caching Extension Types...', pulls.GetExtensionTypes, choices.UpdateCache_ExtensionTypes),
  CacheAncillaryStock: list(
    'Caching Ancillary Stock...',
    warehouse.GetAncillaryStockItemsFromWms,
    UpdateCache_AncillaryStock,
    usesLiveStock,
  ),
  CacheCasingStockIds: list(
    'Caching Casing Stock IDs...',
    warehouse.GetWmsCasingStockIds,
    InsertCasingStockIds,
    usesLiveStock,
  ),
  CacheWmsCasingDestinations: list(
    'Caching WMS Casing Destinations...',
    warehouse.GetWmsCasingDestinations,
    InsertWmsCasingDestinations,
    usesLiveStock,
  ),
  CacheOstivCustomers: list(
    'Caching Ostiv Customer Details...',
    warehouse.GetOstivCustomerDetails,
    InsertOstivCustomerDetails,
    usesLiveStock,
  ),
  /** With the job types that they are for. */
  Cache_RiskAssessmentQuestions: {
    runs: ({ kind, settings }) => kind !== 'accepted' && settings.RiskAssessmentEnabled === true,
    text: () => 'Caching Risk Assessment Questions...',
    work: DownloadRiskAssessmentQuestions,
  },
  Cache_SiteConditions: optional(
    list('Caching Site Conditions...', pulls.GetSiteConditions, choices.CacheSiteConditions),
  ),
  Cache_TyreConditions: optional(
    list('Caching Tyre Conditions...', pulls.GetTyreConditions, choices.CacheTyreConditions),
  ),
  Cache_DamageReasons: optional(list('Caching Damage Reasons...', pulls.GetDamageReasons, choices.CacheDamageReasons)),
  Cache_WorkPriorities: optional(
    list('Caching Work Priorities...', pulls.GetKorvelWorkPriorities, choices.CacheWorkPriorities),
  ),
  Cache_RepairTypes: optional(list('Caching Repair Types...', pulls.GetRepairTypes, choices.CacheRepairTypes)),

  // Lists that say nothing
  CacheJobTypes: { work: CacheJobTypes },
  CacheWorkItemTypes: { work: UpdateCache_WorkItemTypes },
  CacheCasingDestinations: { work: UpdateCache_CasingDestinations },
  CacheTyreRemovalReasons: { work: UpdateCache_TyreRemovalReasons },

  Cache_FleetAuditJobs: { runs: ({ kind }) => kind === 'first', work: CacheFleetAuditsOnHold, optional: true },
  sayChecking: says('progress_checkingfornewdata'),
} satisfies Record<string, Step>

export type StepName = keyof typeof steps

/** The first download, and that of the new data. */
export const downloadOrder: readonly StepName[] = [
  'Cache_DeleteDeactivatedFleets',
  'CacheFleetDetails',
  'CacheVehicleDetails',
  'sayBrands',
  'CacheTyreBrandData',
  'UpdateCache_CommonBrands',
  'CacheTyrePatternData',
  'CacheTyreSizeData',
  'UpdateCache_CommonSizes',
  'Cache_Locations',
  'Cache_FleetAuditJobs',
  'Cache_ConnectedCompanyDetails',
  'Cache_PolicyDetails',
  'CacheChecklistQuestions',
  'CacheStatusUpdateReasons',
  'StoreVehicleTypes',
  'CacheRejectionReasons',
  'CacheOtcLinks',
  'CacheExtensionTypes',
  'CacheAncillaryStock',
  'CacheCasingStockIds',
  'CacheWmsCasingDestinations',
  'CacheOstivCustomers',
  'Cache_RiskAssessmentQuestions',
  'Cache_SiteConditions',
  'Cache_TyreConditions',
  'Cache_DamageReasons',
  'Cache_WorkPriorities',
  'Cache_FollowUpWorkOptions',
  'Cache_RepairTypes',
  'Cache_DeleteDeactivatedPolicyFleetLinks',
  'Cache_PolicyFleetLinks',
]

/** Only the first download goes on with these. */
export const firstDownloadOrder: readonly StepName[] = [
  'CacheJobTypes',
  'CacheWorkItemTypes',
  'CacheCasingDestinations',
  'CacheTyreRemovalReasons',
]

export const refreshOrder: readonly StepName[] = [
  'CacheWorkItemTypes',
  'CacheCasingDestinations',
  'CacheTyreRemovalReasons',
  'Cache_Locations',
  'CacheJobTypes',
  'CacheChecklistQuestions',
  'sayChecking',
  'Cache_ConnectedCompanyDetails',
  'CacheStatusUpdateReasons',
  'StoreVehicleTypes',
  'UpdateCache_CommonBrands',
  'UpdateCache_CommonSizes',
  'CacheRejectionReasons',
  'CacheExtensionTypes',
  'CacheAncillaryStock',
  'CacheCasingStockIds',
  'CacheWmsCasingDestinations',
  'CacheOstivCustomers',
  'Cache_RiskAssessmentQuestions',
  'Cache_SiteConditions',
  'Cache_TyreConditions',
  'Cache_DamageReasons',
  'Cache_WorkPriorities',
  'Cache_FollowUpWorkOptions',
  'Cache_RepairTypes',
  'SignInCacheVehicleData',
  'CacheOtcLinks_Upgrade',
  'sayChecking',
]
