import { UpdateCache_GetLastUpdatedDate, UpdateCache_UpdateLastDeletedDate, type DatedTable } from '@/database/dating'
import { progress } from '@/database/progress'
import { isSettled } from '@/components/actions'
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
  /** The first download on the device, the refresh of a later sign-in, or the new data that the fitter has accepted. */
  kind: 'first' | 'refresh' | 'accepted'
  settings: CompanySettings
  counts: Counts
  screen: SignInScreen
}

export interface Step {
  /** Tells whether the step is needed. It always is where this is left out. */
  runs?: (download: Download) => boolean
  /** What the fitter reads while the step runs. Null leaves the last text. */
  text?: (download: Download) => string | null
  /** Left out where the step only shows a text. */
  work?: (download: Download) => Promise<unknown>
  /** The download goes on even if the step fails. */
  optional?: true
}

const showText = (text: keyof SignInTexts): Step => ({ text: ({ screen }) => screen.texts[text] })

/**
 * Fetches a short list, which takes the place of the stored one. The download of accepted data leaves it out, since the
 * refresh before it has just fetched it.
 */
const replaceList = <Row>(
  text: string,
  pull: () => Promise<Row[]>,
  write: (rows: Row[]) => Promise<unknown>,
  isUsed: (settings: CompanySettings) => boolean = () => true,
): Step => ({
  runs: ({ kind, settings }) => kind !== 'accepted' && isUsed(settings),
  text: () => text,
  work: async () => write(await pull()),
})

/** The fitter can work without the list until the next sign-in. */
const makeOptional = (step: Step): Step => ({ ...step, optional: true })

type Counted = 'fleets' | 'vehicles' | 'tyrebrands' | 'tyrepatterns' | 'tyresizes'

const countedText = (name: Counted, count: number | null, { kind, screen: { texts } }: Download) => {
  const text = kind === 'first' ? texts[`progress_cache${name}_initial`] : texts[`progress_cache${name}`]
  return count === null ? text : `${text} (${count} Items)`
}

/** Fetches only what has changed in a long list. */
const updateList = (
  name: Counted,
  count: CountName,
  table: DatedTable,
  write: (since: number, completeRefresh: boolean) => Promise<void>,
): Step => ({
  runs: ({ counts }) => counts[count] !== 0,
  text: download => countedText(name, download.counts[count], download),
  work: async () => write(await UpdateCache_GetLastUpdatedDate(table), false),
})

/** Fetches the company's favourites of a list that was just brought up to date. */
const updateFavourites = (count: CountName, work: () => Promise<void>): Step => ({
  runs: ({ kind, counts }) => kind !== 'accepted' || counts[count] !== 0,
  work,
  optional: true,
})

/** Downloads all vehicles. `storeAxles` stores their axles in the same transaction. */
const downloadVehicles = ({ screen: { texts } }: Download, storeAxles: Parameters<typeof UpdateCache_VehicleData>[1]) =>
  UpdateCache_VehicleData(
    {
      count: texts.language_vehicledownloadcount,
      downloaded: texts.language_vehicledatadownloaded,
      processing: texts.language_processing_vehicledata,
    },
    storeAxles,
  )

async function replaceVehicles(download: Download) {
  const count = await pulls.GetCountOfVehicles()
  if (count === 0) return
  progress.value = countedText('vehicles', count, download)
  await downloadVehicles(download, (axles, tx) => UpdateCache_VehicleAxleData(axles, true, tx))
}

/** If the vehicles can't be had, the fitter is told, since he has asked for them. He goes on with those of before. */
async function offerVehicles(download: Download) {
  const { screen } = download
  if (!(await screen.askToRefreshVehicles())) return
  try {
    await replaceVehicles(download)
  } catch (error) {
    if (!isSettled(error)) await screen.alert(screen.texts.warning_failedtocachedata)
    throw error
  }
}

/** A step that stands in no order below is a type error, and so is a name without a step. */
export const steps: Record<StepName, Step> = {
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
  CacheFleetDetails: updateList('fleets', 'numberOfNewFleets', 'cache_fleetdata', UpdateCachedFleets),
  CacheVehicleDetails: {
    runs: ({ kind, counts }) => kind === 'first' && counts.numberOfNewVehicles !== 0,
    text: download => countedText('vehicles', download.counts.numberOfNewVehicles, download),
    work: download => downloadVehicles(download, (axles, tx) => UpdateCache_VehicleAxleData(axles, false, tx)),
  },
  SignInCacheVehicleData: { work: offerVehicles },
  sayBrands: showText('progress_cachetyrebrands'),
  CacheTyreBrandData: updateList(
    'tyrebrands',
    'numberOfNewTyreBrands',
    'cache_tyrebranddata',
    UpdateCache_TyreBrandData,
  ),
  CacheTyrePatternData: updateList(
    'tyrepatterns',
    'numberOfNewTyrePatterns',
    'cache_tyrepatterndata',
    UpdateCache_TyrePatternData,
  ),
  CacheTyreSizeData: updateList('tyresizes', 'numberOfNewTyreSizes', 'cache_tyresizedata', UpdateCache_TyreSizeData),
  UpdateCache_CommonBrands: updateFavourites('numberOfNewTyreBrands', UpdateCache_CommonBrands),
  UpdateCache_CommonSizes: updateFavourites('numberOfNewTyreSizes', UpdateCache_CommonSizes),
  CacheOtcLinks: {
    runs: ({ kind, counts }) => kind === 'first' || counts.numberOfNewOtcLinks !== 0,
    text: ({ kind }) => (kind === 'first' ? 'Caching OTC Links...' : null),
    work: async ({ kind }) =>
      DownloadProductLinks(kind === 'first' ? 0 : await UpdateCache_GetLastUpdatedDate('cache_otclinks')),
  },
  /** An upgrade of the database can have deleted the links. */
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

  // Short lists, each fetched whole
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
  CacheRejectionReasons: replaceList(
    'Caching Rejection Reasons...',
    pulls.GetKorvelRejectionReasons,
    choices.UpdateCache_RejectionReasons,
  ),
  CacheExtensionTypes: replaceList(
    'Caching Extension Types...',
    pulls.GetExtensionTypes,
    choices.UpdateCache_ExtensionTypes,
  ),
  CacheAncillaryStock: replaceList(
    'Caching Ancillary Stock...',
    warehouse.GetAncillaryStockItemsFromWms,
    UpdateCache_AncillaryStock,
    usesLiveStock,
  ),
  CacheCasingStockIds: replaceList(
    'Caching Casing Stock IDs...',
    warehouse.GetWmsCasingStockIds,
    InsertCasingStockIds,
    usesLiveStock,
  ),
  CacheWmsCasingDestinations: replaceList(
    'Caching WMS Casing Destinations...',
    warehouse.GetWmsCasingDestinations,
    InsertWmsCasingDestinations,
    usesLiveStock,
  ),
  CacheOstivCustomers: replaceList(
    'Caching Ostiv Customer Details...',
    warehouse.GetOstivCustomerDetails,
    InsertOstivCustomerDetails,
    usesLiveStock,
  ),
  /** Fetches the questions with the job types that they are for. */
  Cache_RiskAssessmentQuestions: {
    runs: ({ kind, settings }) => kind !== 'accepted' && settings.RiskAssessmentEnabled === true,
    text: () => 'Caching Risk Assessment Questions...',
    work: DownloadRiskAssessmentQuestions,
  },
  Cache_SiteConditions: makeOptional(
    replaceList('Caching Site Conditions...', pulls.GetSiteConditions, choices.CacheSiteConditions),
  ),
  Cache_TyreConditions: makeOptional(
    replaceList('Caching Tyre Conditions...', pulls.GetTyreConditions, choices.CacheTyreConditions),
  ),
  Cache_DamageReasons: makeOptional(
    replaceList('Caching Damage Reasons...', pulls.GetDamageReasons, choices.CacheDamageReasons),
  ),
  Cache_WorkPriorities: makeOptional(
    replaceList('Caching Work Priorities...', pulls.GetKorvelWorkPriorities, choices.CacheWorkPriorities),
  ),
  Cache_RepairTypes: makeOptional(
    replaceList('Caching Repair Types...', pulls.GetRepairTypes, choices.CacheRepairTypes),
  ),

  // Lists that show no text
  CacheJobTypes: { work: CacheJobTypes },
  CacheWorkItemTypes: { work: UpdateCache_WorkItemTypes },
  CacheCasingDestinations: { work: UpdateCache_CasingDestinations },
  CacheTyreRemovalReasons: { work: UpdateCache_TyreRemovalReasons },

  Cache_FleetAuditJobs: { runs: ({ kind }) => kind === 'first', work: CacheFleetAuditsOnHold, optional: true },
  sayChecking: showText('progress_checkingfornewdata'),
}

/** The first download brings these lists, and every later sign-in renews them. */
const shortLists = [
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
] as const

/** The first download takes these steps, and so does that of accepted data. */
export const downloadOrder = [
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
  ...shortLists,
  'Cache_DeleteDeactivatedPolicyFleetLinks',
  'Cache_PolicyFleetLinks',
] as const

/** The first download goes on with these. */
export const firstDownloadOrder = [
  'CacheJobTypes',
  'CacheWorkItemTypes',
  'CacheCasingDestinations',
  'CacheTyreRemovalReasons',
] as const

/** The steps of the inner list don't need one another, and run at once. */
export const refreshOrder = [
  'sayChecking',
  [
    'CacheWorkItemTypes',
    'CacheCasingDestinations',
    'CacheTyreRemovalReasons',
    'Cache_Locations',
    'CacheJobTypes',
    'CacheChecklistQuestions',
    'Cache_ConnectedCompanyDetails',
    'CacheStatusUpdateReasons',
    'StoreVehicleTypes',
    'UpdateCache_CommonBrands',
    'UpdateCache_CommonSizes',
    'CacheRejectionReasons',
    ...shortLists,
  ],
  'SignInCacheVehicleData',
  'CacheOtcLinks_Upgrade',
  'sayChecking',
] as const

export type StepName = FlatArray<typeof downloadOrder | typeof firstDownloadOrder | typeof refreshOrder, 1>
