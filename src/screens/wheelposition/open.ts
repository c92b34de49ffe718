import { database, type Queries } from '@/database/connection'
import { WorkClass, WorkItemType } from '@/database/kinds'
import { failure } from '@/database/log'
import { oneDecoded, type Choice } from '@/database/query'
import { decodeText, wholeNumber } from '@/database/text'
import { device } from '@/device/stores'
import { currentJob } from '@/jobs/currentJob'
import { GetTyreBrandName_ForBrandId, GetPatternByPatternId } from '@/reference/catalogue'
import { AllowFollowUpWorkForFleet } from '@/reference/fleets'
import { identityFields, isSameChoice, judgeTyre, offerFor } from '@/reference/tyreCascade'
import type { TyreIdentity } from '@/reference/tyreIdentity'
import { companySettings, usesLiveStock } from '@/server/companySettings'
import { nullIfFailed } from '@/server/failures'
import { currentFieldRules } from '@/vehicles/type'
import { PopulateCasingStockIdDropdown, nextCasingBarcode } from './casings'
import { afterChange, setUpInspection, set } from './changes'
import type { Part } from './fields'
import { AutoPopulateFieldsByFittedStock } from './fitting'
import {
  newForm,
  partOfRemovedTyre,
  service,
  takesWrenchNumber,
  tyreOf,
  tyreRules,
  type Visit,
  type WheelForm,
} from './form'
import { readLists, type Lists } from './lists'
import { loadPlainPhotos, PopulateAdditionalPhotos, type Wheel } from './photos'
import { CheckForExistingDetails, identityOfRow } from './recordedWork'
import type { StoredWork } from './save'
import { fittedStock, matchChosenStock, readStock } from './stock'
import { applyVehicleType } from './vehicleType'

/** Gives the wheels before and after this one. The first wheel comes after the last. */
export function CalculateAdjacentWheelPositions(position: string, wheelPositions: readonly string[]) {
  const place = wheelPositions.indexOf(position)
  return {
    previous: wheelPositions.at(place > 0 ? place - 1 : -1) ?? position,
    next: wheelPositions[place + 1] ?? wheelPositions[0] ?? position,
  }
}

/** By the id of the vehicle's type. All others are road vehicles. */
const families: Record<number, Visit['family']> = { 3: 'agricultural', 5: 'plant' }

/** What the form's rules tell and ask the fitter while they run. */
type FitterDialogs = Pick<Visit, 'tellFitter' | 'mayReturnStock'>

async function readVisit({ goods, services }: Lists, position: string, dialogs: FitterDialogs): Promise<Visit> {
  const settings = companySettings()
  const vehicleType = await nullIfFailed(currentFieldRules(settings))
  return {
    settings,
    hasLiveStock: usesLiveStock(settings),
    inspection: currentJob().inspection,
    isPhone: device.get('displayMode') === 'phone',
    position,
    vehicleType,
    family: families[vehicleType?.vehicleTypeId ?? 0] ?? 'default',
    goods,
    services,
    mayFollowUp: await AllowFollowUpWorkForFleet(currentJob().vehicle?.fleetId),
    wrenchNumber: decodeText(device.get('setting_torquewrenchnumber') ?? ''),
    ...dialogs,
  }
}

type Recorded = NonNullable<Awaited<ReturnType<typeof CheckForExistingDetails>>>

/** Puts the stored work into the form. The type of the work comes first, since its rules clear other fields. */
async function fillFromRecordedWork(form: WheelForm, recorded: Recorded) {
  const { fields, goods, services, retorqueTimes, isObsolete, removed } = recorded
  await set(form, 'work', 'worktype', fields.worktype ?? null)
  Object.assign(form.work.values, fields)
  form.work.values['30MinRetorque'] = services.includes(service.retorque) || null
  form.work.isObsolete = isObsolete
  form.goods = goods
  form.services = services.filter(type => type !== service.retorque)
  form.retorque = retorqueTimes
  await afterChange.work.wheelremoved!(form)
  if (!removed) return
  Object.assign(form.removed.values, removed.fields)
  form.removed.isObsolete = removed.isObsolete
  form.isRemovedTyreFilled = true
}

const file = 'wheelposition'

/** Selects the first item of the class "work". Items that stand for themselves come before those below others. */
const selectFirstWork = (jobId: string, on: Queries) =>
  on
    .selectFrom('workitems')
    .innerJoin('cache_workitemtypes as types', 'types.id', 'workitemtypeid')
    .selectAll('workitems')
    .where('jobid', '=', jobId)
    .where('classificationid', '=', WorkClass.Work)
    .orderBy(row => row('parentworkitemid', 'is not', null))
    .orderBy('workitems.id')
    .limit(1)

/** Fills the empty fields of the tyre from another tyre, up to the first field in which the two differ. */
async function fillFromSimilarTyre(form: WheelForm, part: Part, other: TyreIdentity) {
  const { values } = form[part]
  const emptyBefore = identityFields.filter(field => values[field] === null)
  for (const field of identityFields) {
    if (values[field] === null) Object.assign(values, { [field]: other[field] })
    else if (!isSameChoice(values[field], other[field])) break
  }
  const hasChanged = emptyBefore.some(field => values[field] !== null)
  if (hasChanged) await judgeTyre(tyreOf(form, part), tyreRules(form, part))
}

/** Fills in the tyre from other work on the same axle, where the tyres are mostly alike. */
async function RecommendWheelPositionDetails(
  form: WheelForm,
  { jobId, position }: Wheel,
  existingId: number | null,
  on: Queries = database,
) {
  const { CompanyHasLiveStock, LocationHasLiveStock } = form.visit.settings
  if (CompanyHasLiveStock || LocationHasLiveStock) return
  if (identityFields.every(field => form.work.values[field] !== null)) return
  const other = await oneDecoded(
    selectFirstWork(jobId, on)
      .where('wheelposition', 'like', `${position.charAt(0)}%`)
      .where('workitemtypeid', '!=', WorkItemType.TyreRemoval)
      .where('workitems.id', '!=', existingId ?? 0),
    failure('RecommendWheelPositionDetails', 'Failed to read the work on the same axle', 203, file),
  )
  if (other) await fillFromSimilarTyre(form, 'work', await identityOfRow(other, on))
}

/**
 * Fills in the tyre that came off from the new one, since the two are mostly alike. This happens once, when the fitter
 * first opens its details.
 */
export async function PrepopulateRemovedTyreDetails(form: WheelForm) {
  if (form.isRemovedTyreFilled || form.visit.hasLiveStock) return
  await fillFromSimilarTyre(form, 'removed', form.work.values)
  await offerFor(tyreOf(form, 'removed'), tyreRules(form, 'removed'))
  form.isRemovedTyreFilled = true
}

/** Fills in the stock line of the removed tyre's casing. It is stored with the queued casing, not with the work. */
async function fillCasingStockId(form: WheelForm) {
  const part = partOfRemovedTyre(form)
  if (!part) return
  await PopulateCasingStockIdDropdown(form, part)
  const stockId = wholeNumber(form.stock?.previousCasingDetails?.casingStockId)
  const isOffered = form.casingStockIds[part].lines.some(({ value }) => value === stockId)
  if (isOffered) form[part].values.casingstockid = stockId
}

/** Gives the form as the fitter sees it when the wheel opens, with the stored work if there is any. */
export async function openWheel(wheel: Wheel, dialogs: FitterDialogs) {
  const lists = await readLists(wheel.jobId, currentJob().vehicle?.wheelPositions ?? [])
  const visit = await readVisit(lists, wheel.position, dialogs)
  const form = newForm(visit, {
    plainPhotos: await loadPlainPhotos(wheel),
    typedPhotos: await PopulateAdditionalPhotos(wheel, { settings: visit.settings, inspection: visit.inspection }),
    stock: visit.hasLiveStock ? await readStock(wheel) : null,
  })
  // For a quick inspection the rules of the vehicle's type run only here, before the type of the work is set.
  applyVehicleType(form)

  const recorded = await CheckForExistingDetails(wheel.jobId, wheel.position)
  const fitted = fittedStock(form)
  if (recorded) await fillFromRecordedWork(form, recorded)
  else if (fitted) await AutoPopulateFieldsByFittedStock(form, fitted)
  if (!recorded?.isUnlisted && !recorded?.isSaved)
    await RecommendWheelPositionDetails(form, wheel, recorded?.id ?? null)
  applyVehicleType(form)
  if (visit.inspection) await setUpInspection(form)
  for (const part of ['work', 'removed'] as const) await offerFor(tyreOf(form, part), tyreRules(form, part))
  await fillCasingStockId(form)
  if (takesWrenchNumber(form) && visit.wrenchNumber) form.work.values.torquewrenchnumber = visit.wrenchNumber
  const stored: StoredWork = {
    id: recorded?.id ?? null,
    previousType: recorded?.previousType ?? null,
    goods: recorded?.goods ?? [],
    services: recorded?.services ?? [],
  }
  return { form, lists, stored }
}

/** Brings the form up to date after a draft was put into it. */
export async function updateRestoredForm(form: WheelForm) {
  await matchChosenStock(form)
  // Another casing can have got the suggested barcode since the draft was written.
  for (const { values } of [form.work, form.removed]) {
    if (values.nocasingbarcode) values.casingbarcode = nextCasingBarcode()
  }
  const part = partOfRemovedTyre(form)
  if (part) await PopulateCasingStockIdDropdown(form, part)
}

/** Gives the tyre's brand or pattern at another wheel. Null means that the wheel has no work. */
export async function readBrandOrPattern(
  jobId: string,
  position: string,
  field: 'brand' | 'pattern',
): Promise<{ choice: Choice | null } | null> {
  const work = await oneDecoded(
    selectFirstWork(jobId, database).where('wheelposition', '=', position),
    failure(`button_copy${field} on click`, `Failed to get tyre ${field} Id from previous wheel position`, 202, file),
  )
  if (!work) return null
  const isBrand = field === 'brand'
  const id = isBrand ? work.tyrebrandid : work.tyrepatternid
  const name = isBrand ? await GetTyreBrandName_ForBrandId(id) : (await GetPatternByPatternId(id))?.pattern_combined
  return { choice: name && name !== -1 ? { value: id!, text: name } : null }
}
