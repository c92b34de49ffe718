import { WorkItemType } from '@/database/kinds'
import { entriesOf, isEmpty, type Key, type Part, type Values } from './fields'
import { hasRemovedTyre, isDemanded, isShown, partOf, type WheelForm } from './form'
import { findMissingPhotos, findMissingRepairPhotos, type PhotoForm, type PhotoKind } from './photoKinds'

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

/** Marks the fields that must be filled in and are not. Gives whether none is missing. */
function markMissing(form: WheelForm, part: Part): boolean {
  const { values, states } = partOf(form, part)
  let isComplete = true
  for (const [key] of entriesOf(part)) {
    const value = (values as Values<'work'>)[key as Key<'work'>]
    const isBlankReason = key === 'othertyreremovalreason' && !values.othertyreremovalreason.trim()
    const isMissing = isDemanded(form, part, key) && (isEmpty(value) || isBlankReason)
    states[key].isMissing = isMissing
    if (isMissing) isComplete = false
  }
  return isComplete
}

const depths = ['treaddepthouter', 'treaddepthmiddle', 'treaddepthinner'] as const

/** A quick inspection needs one depth of the tread, unless the type of the vehicle hides them all. */
export function lacksTread(form: WheelForm) {
  if (form.work.values.worktype !== WorkItemType.QuickInspection) return false
  const isAnyShown = depths.some(key => isShown(form, 'work', key))
  const sum = depths.reduce((total, key) => total + Number(form.work.values[key]), 0)
  return isAnyShown && sum <= 0
}

const photosOfRemovedTyre: readonly PhotoKind[] = ['RemovedDamageSize', 'TreadDepthRem']

/**
 * Marks all that is missing at once, and gives whether the form is complete. Missing photos of a repair are marked too,
 * but do not count here, since the save has a message of its own for them.
 */
export function WheelPositionMandatoryFieldsEntered(form: WheelForm): boolean {
  const isWorkComplete = markMissing(form, 'work')
  const isRemovedComplete = !hasRemovedTyre(form) || markMissing(form, 'removed')
  const photos = findMissingPhotos(photoForm(form), form.typedPhotos)
  form.missingPhotos = [...photos, ...findMissingRepairPhotos(photoForm(form), form.typedPhotos)]
  form.lacksRemovedTyre = !isRemovedComplete || photos.some(kind => photosOfRemovedTyre.includes(kind))
  return isWorkComplete && isRemovedComplete && !photos.length && !lacksTread(form)
}
