import { WorkItemType } from '@/database/kinds'
import { entriesOf, isEmpty, type Key, type Part, type Values } from './fields'
import { hasRemovedTyre, isDemanded, isShown, partOf, type WheelForm } from './form'
import { missingPhotos, missingRepairPhotos, type PhotoForm, type PhotoKind } from './photoKinds'

export const photoForm = ({ visit, work, services }: WheelForm): PhotoForm => ({
  settings: visit.settings,
  inspection: visit.inspection,
  vehicleType: visit.vehicleType,
  workType: work.values.worktype,
  services,
  wheelRemoved: work.values.wheelremoved,
  noTyreRemoved: work.values.notyreremoved,
  torque: work.values.wheelnuttorque,
  torqueTag: work.values.torquetag,
})

const reason = 'othertyreremovalreason'

/** Marks what must be given and is not. The other reason takes more than blanks. */
function markMissing(form: WheelForm, part: Part): boolean {
  const { values, states } = partOf(form, part)
  let isComplete = true
  for (const [key] of entriesOf(part)) {
    const value = (values as Values<'work'>)[key as Key<'work'>]
    const isMissing = isDemanded(form, part, key) && (isEmpty(value) || (key === reason && !values[reason].trim()))
    states[key].isMissing = isMissing
    if (isMissing) isComplete = false
  }
  return isComplete
}

const depths = ['treaddepthouter', 'treaddepthmiddle', 'treaddepthinner'] as const

/** A quick inspection is one of the tread, wherever it is shown. */
export const lacksTread = (form: WheelForm) =>
  form.work.values.worktype === WorkItemType.QuickInspection &&
  depths.some(key => isShown(form, 'work', key)) &&
  depths.reduce((sum, key) => sum + Number(form.work.values[key]), 0) <= 0

const ofRemovedTyre: readonly PhotoKind[] = ['RemovedDamageSize', 'TreadDepthRem']

/**
 * Marks all that is missing in one pass. The photos of a repair are marked too, but do not count: the save asks for
 * them in its own words.
 */
export function WheelPositionMandatoryFieldsEntered(form: WheelForm): boolean {
  const isWorkComplete = markMissing(form, 'work')
  const isRemovedComplete = !hasRemovedTyre(form) || markMissing(form, 'removed')
  const photos = missingPhotos(photoForm(form), form.typedPhotos)
  form.missingPhotos = [...photos, ...missingRepairPhotos(photoForm(form), form.typedPhotos)]
  form.lacksRemovedTyre = !isRemovedComplete || photos.some(kind => ofRemovedTyre.includes(kind))
  return isWorkComplete && isRemovedComplete && !photos.length && !lacksTread(form)
}
