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
import { PopulateCasingStockIdDropdown, suggestedBarcode } from './casings'
import { changes, inspectOnly, set } from './changes'
import type { Part } from './fields'
import { AutoPopulateFieldsByFittedStock } from './fitting'
import { newForm, removedPart, service, takesWrenchNumber, tyreOf, tyreRules, type Visit, type WheelForm } from './form'
import { readLists, type Lists } from './lists'
import { loadPlainPhotos, PopulateAdditionalPhotos, type Wheel } from './photos'
import { CheckForExistingDetails, identityOfRow } from './recordedWork'
import type { StoredWork } from './save'
import { fittedStock, matchStock, readStock } from './stock'
import { applyVehicleType } from './vehicleType'

/** The wheel that comes before and after; they go round. */
export function CalculateAdjacentWheelPositions(position: string, wheelPositions: readonly string[]) {
  const place = wheelPositions.indexOf(position)
  return {
    previous: wheelPositions.at(place > 0 ? place - 1 : -1) ?? position,
    next: wheelPositions[place + 1] ?? wheelPositions[0] ?? position,
  }
}

const families: Record<number, Visit['family']> = { 3: 'agricultural', 5: 'plant' }

/** What the fitter is told and asked in the middle of a change. */
type Voice = Pick<Visit, 'notice' | 'mayReturnStock'>

async function readVisit({ goods, services }: Lists, position: string, voice: Voice): Promise<Visit> {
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
    ...voice,
  }
}

type Recorded = NonNullable<Awaited<ReturnType<typeof CheckForExistingDetails>>>

/** The type comes first: it clears what the others bring. */
async function load(form: WheelForm, { fields, goods, services, retorqueTimes, isObsolete, removed }: Recorded) {
  await set(form, 'work', 'worktype', fields.worktype ?? null)
  Object.assign(form.work.values, fields, { '30MinRetorque': services.includes(service.retorque) || null })
  Object.assign(form, { goods, services: services.filter(type => type !== service.retorque), retorque: retorqueTimes })
  form.work.isObsolete = isObsolete
  await changes.work.wheelremoved!(form)
  if (!removed) return
  Object.assign(form.removed.values, removed.fields)
  form.removed.isObsolete = removed.isObsolete
  form.isRemovedTyreFilled = true
}

const file = 'wheelposition'

/** Of the first that counts: the work itself before what belongs to it. */
const firstWork = (jobId: string, on: Queries) =>
  on
    .selectFrom('workitems')
    .innerJoin('cache_workitemtypes as types', 'types.id', 'workitemtypeid')
    .selectAll('workitems')
    .where('jobid', '=', jobId)
    .where('classificationid', '=', WorkClass.Work)
    .orderBy(row => row('parentworkitemid', 'is not', null))
    .orderBy('workitems.id')
    .limit(1)

/** Fills what is empty, in its order, as long as the two tyres are the same. */
async function takeOver(form: WheelForm, part: Part, other: TyreIdentity) {
  const { values } = form[part]
  const empty = identityFields.filter(field => values[field] === null)
  for (const field of identityFields) {
    if (values[field] === null) Object.assign(values, { [field]: other[field] })
    else if (!isSameChoice(values[field], other[field])) break
  }
  if (empty.some(field => values[field] !== null)) await judgeTyre(tyreOf(form, part), tyreRules(form, part))
}

/** On one axle the tyres are mostly alike. */
async function RecommendWheelPositionDetails(
  form: WheelForm,
  { jobId, position }: Wheel,
  existingId: number | null,
  on: Queries = database,
) {
  const { CompanyHasLiveStock, LocationHasLiveStock } = form.visit.settings
  if (CompanyHasLiveStock || LocationHasLiveStock || identityFields.every(field => form.work.values[field] !== null))
    return
  const other = await oneDecoded(
    firstWork(jobId, on)
      .where('wheelposition', 'like', `${position.charAt(0)}%`)
      .where('workitemtypeid', '!=', WorkItemType.TyreRemoval)
      .where('workitems.id', '!=', existingId ?? 0),
    failure('RecommendWheelPositionDetails', 'Failed to read the work on the same axle', 203, file),
  )
  if (!other) return
  await takeOver(form, 'work', await identityOfRow(other, on))
}

/** Once a visit, when the fitter first looks at the tyre that came off: mostly it was like the new one. */
export async function PrepopulateRemovedTyreDetails(form: WheelForm) {
  if (form.isRemovedTyreFilled || form.visit.hasLiveStock) return
  await takeOver(form, 'removed', form.work.values)
  await offerFor(tyreOf(form, 'removed'), tyreRules(form, 'removed'))
  form.isRemovedTyreFilled = true
}

/** The line for the casing that is made of the removed tyre stands with the casing. */
async function openCasing(form: WheelForm) {
  const part = removedPart(form)
  if (!part) return
  await PopulateCasingStockIdDropdown(form, part)
  const line = wholeNumber(form.stock?.previousCasingDetails?.casingStockId)
  if (form.casingStockIds[part].lines.some(({ value }) => value === line)) form[part].values.casingstockid = line
}

/** What the fitter sees when the wheel opens: its work, or an empty form. */
export async function openWheel(wheel: Wheel, voice: Voice) {
  const lists = await readLists(wheel.jobId, currentJob().vehicle?.wheelPositions ?? [])
  const visit = await readVisit(lists, wheel.position, voice)
  const form = newForm(visit, {
    plainPhotos: await loadPlainPhotos(wheel),
    typedPhotos: await PopulateAdditionalPhotos(wheel, { settings: visit.settings, inspection: visit.inspection }),
    stock: visit.hasLiveStock ? await readStock(wheel) : null,
  })
  // A quick inspection keeps what it had when its type was chosen.
  applyVehicleType(form)

  const recorded = await CheckForExistingDetails(wheel.jobId, wheel.position)
  const fitted = fittedStock(form)
  if (recorded) await load(form, recorded)
  else if (fitted) await AutoPopulateFieldsByFittedStock(form, fitted)
  if (!recorded?.isUnlisted) await RecommendWheelPositionDetails(form, wheel, recorded?.id ?? null)
  applyVehicleType(form)
  if (visit.inspection) await inspectOnly(form)
  for (const part of ['work', 'removed'] as const) await offerFor(tyreOf(form, part), tyreRules(form, part))
  await openCasing(form)
  if (takesWrenchNumber(form) && visit.wrenchNumber) form.work.values.torquewrenchnumber = visit.wrenchNumber
  const stored: StoredWork = {
    id: recorded?.id ?? null,
    previousType: recorded?.previousType ?? null,
    goods: recorded?.goods ?? [],
    services: recorded?.services ?? [],
  }
  return { form, lists, stored }
}

/** After what was entered before the page ended has been put in. */
export async function followDraft(form: WheelForm) {
  await matchStock(form)
  // Another casing can have got the made-up number meanwhile.
  for (const { values } of [form.work, form.removed])
    if (values.nocasingbarcode) values.casingbarcode = suggestedBarcode()
  const part = removedPart(form)
  if (part) await PopulateCasingStockIdDropdown(form, part)
}

/** The brand or pattern of the wheel before; null where its work has none. */
export async function copyFrom(
  jobId: string,
  position: string,
  field: 'brand' | 'pattern',
): Promise<{ choice: Choice | null } | null> {
  const work = await oneDecoded(
    firstWork(jobId, database).where('wheelposition', '=', position),
    failure(`button_copy${field} on click`, `Failed to get tyre ${field} Id from previous wheel position`, 202, file),
  )
  if (!work) return null
  const id = field === 'brand' ? work.tyrebrandid : work.tyrepatternid
  const name =
    field === 'brand' ? await GetTyreBrandName_ForBrandId(id) : (await GetPatternByPatternId(id))?.pattern_combined
  return { choice: name && name !== -1 ? { value: id!, text: name } : null }
}
