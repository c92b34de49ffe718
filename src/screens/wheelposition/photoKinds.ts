/*
 * Decides which photos the form of a wheel shows and which of them are still missing, from one
 * table of rules. Each entry joins the ids and texts of its controls to two predicates: one reads
 * the form alone, the other may also read the photos taken so far. A photo is reported as missing
 * when the company makes photos mandatory, the form shows its kind, the kind is demanded and no
 * photo of it exists. The table is split into repair kinds and others, so the two exported finders
 * never report the same kind. Nothing here stores or changes a photo.
 */
import { repairServices, WorkItemType } from '@/database/kinds'
import { wholeNumber } from '@/database/text'
import type { Inspection } from '@/jobs/kind'
import type { CompanySettings } from '@/server/companySettings'

/** What the rules of the photos read of the form. Texts are as the fitter has typed them. */
export interface PhotoForm {
  /**
   * Both switches are compared with true, so a setting that is absent counts as off.
   */
  settings: CompanySettings
  /**
   * Null is ordinary work. Any other value stops findMissingPhotos from demanding photos, but only
   * 'audit' also hides the kinds that depend on isWorkedOn.
   */
  inspection: Inspection | null
  /** The field rules of the vehicle's type. Null means that none are in force. */
  vehicleType: Partial<
    Record<'DamageSize' | 'TorquedTo' | 'TorqueTagNumber' | 'TorqueWrenchNumber', number | null>
  > | null
  /**
   * Null passes a test such as "is not a removal", so a rule that needs a chosen type has to
   * exclude null itself, as TreadDepthRem does.
   */
  workType: number | null
  /**
   * A single repair service among them is enough to show the repair photos, whatever the work type
   * is.
   */
  services: readonly number[]
  /**
   * Only true leads to a demand for torque photos by isTorqueChecked; null and false count alike.
   */
  wheelRemoved: boolean | null
  noTyreRemoved: boolean
  torque: string
  torqueTag: string
}

/**
 * A rule that needs nothing but the form. Rules are also compared by identity when the kinds are
 * split, so they are more than interchangeable predicates.
 */
type Rule = (form: PhotoForm) => boolean

interface Control {
  id: string
  label: string
}

interface Kind {
  /**
   * The wheel can have several photos of this kind, which are deleted together. Of other kinds only the latest shows.
   */
  several?: true
  /**
   * Becomes the end of the stored photo's comment, after the label and position of the wheel. For
   * Torque the value follows it, as in "Torque 450.0 Nm".
   */
  comment: string
  section: string
  preview: string
  capture: Control
  gallery: Control
  deletion: Control
  missing: Control & { onPhones?: string }
  /**
   * Also decides the group of the kind: only an entry that refers to isRepaired itself is a repair
   * kind. Wrapping it, as in form => isRepaired(form), would move the kind to the photos that an
   * inspection doesn't demand.
   */
  isShown: Rule
  /**
   * Asked only after isShown has agreed, so it needn't repeat the conditions for showing the kind.
   */
  isDemanded: (form: PhotoForm, photos: TypedPhotos) => boolean
}

/** The state of a field that the type of the vehicle hides. */
const hidden = 2

/** Tells whether the text begins with a whole number other than 0: "12A" does, "0.5" does not. */
export const isAmount = (text: string) => (wholeNumber(text) ?? 0) !== 0

/**
 * Means "whenever the form shows it", since findMissing still checks isShown and the company's
 * settings.
 */
const always = () => true
const never = () => false
/**
 * An 'individual' inspection passes, so its form shows these photos although findMissingPhotos
 * demands none of them.
 */
export const isWorkedOn = ({ settings, inspection }: Pick<PhotoForm, 'settings' | 'inspection'>) =>
  settings.AdditionalPhotosEnabled === true && inspection !== 'audit'
/**
 * Ignores the inspection, so an audit shows the repair photos too. Without services the result is
 * false.
 */
const isRepaired: Rule = ({ settings, services }) =>
  settings.AdditionalPhotosEnabled === true && services.some(type => repairServices.includes(type))
/**
 * Where vehicleType is null this is false, so the torque photos that rely on it are shown without
 * being demanded. An empty object does count as rules in force.
 */
const isTorqueChecked: Rule = ({ wheelRemoved, vehicleType }) => wheelRemoved === true && vehicleType !== null

/**
 * A field without a rule counts as visible: with {} or null the lookup gives undefined, which
 * differs from 2. With { TorquedTo: 2 } the two photos of the torqued wheel disappear, while the
 * tag and the wrench stay. Without a field only the inspection, the setting and the work type
 * count.
 */
const hasTorque = (form: PhotoForm, field?: 'TorquedTo' | 'TorqueTagNumber' | 'TorqueWrenchNumber') =>
  isWorkedOn(form) && form.workType !== WorkItemType.TyreRemoval && (!field || form.vehicleType?.[field] !== hidden)

/**
 * Here a field without a rule counts as hidden, the reverse of hasTorque: {} gives undefined,
 * which becomes 2 and isn't in [0, 1]. A work type of null is in no list, so the assertion does no
 * harm.
 */
const hasDamageSize = (form: PhotoForm, ...workTypes: number[]) =>
  isWorkedOn(form) && workTypes.includes(form.workType!) && [0, 1].includes(form.vehicleType?.DamageSize ?? hidden)

/** The kinds in the order of the form. The last two belong to the removed tyre. */
export const photoKinds = {
  TreadBefore: {
    several: true,
    comment: 'Tread Before',
    section: 'div_treadbeforephoto',
    preview: 'div_treadbefore_previews',
    capture: { id: 'button_takephoto_treadbefore', label: 'Tread Before - Capture' },
    gallery: { id: 'button_gallery_treadbefore', label: 'Tread Before - Gallery' },
    deletion: { id: 'button_treadbefore_delete', label: 'Delete Image - Tread Before' },
    missing: { id: 'label_treadbefore_nottaken', label: 'At Least One Tread Image Must Be Provided' },
    isShown: isWorkedOn,
    isDemanded: always,
  },
  SidewallBefore: {
    several: true,
    comment: 'Sidewall Before',
    section: 'div_sidewallbeforephoto',
    preview: 'div_sidewallbefore_previews',
    capture: { id: 'button_takephoto_sidewallbefore', label: 'Sidewall Before - Capture' },
    gallery: { id: 'button_gallery_sidewallbefore', label: 'Sidewall Before - Gallery' },
    deletion: { id: 'button_sidewallbefore_delete', label: 'Delete Image - Sidewall Before' },
    missing: { id: 'label_sidewallbefore_nottaken', label: 'At Least One Sidewall Image Must Be Provided' },
    isShown: isWorkedOn,
    isDemanded: always,
  },
  WheelnutBefore: {
    several: true,
    comment: 'Wheel Nut Before',
    section: 'div_wheelnutbeforephoto',
    preview: 'div_wheelnutbefore_previews',
    capture: { id: 'button_takephoto_wheelnutbefore', label: 'Wheelnut Before - Capture' },
    gallery: { id: 'button_gallery_wheelnutbefore', label: 'Wheelnut Before - Gallery' },
    deletion: { id: 'button_wheelnutbefore_delete', label: 'Delete Image - Wheel Nut Before' },
    missing: { id: 'label_wheelnutbefore_nottaken', label: 'At Least One Wheelnut Image Must Be Provided' },
    isShown: isWorkedOn,
    isDemanded: always,
  },
  RepairPhoto: {
    comment: 'Repair Reason',
    section: 'div_repairphoto',
    preview: 'repairphoto_image_preview',
    capture: { id: 'button_takephoto_repairphoto', label: 'Damage Image - Capture' },
    gallery: { id: 'button_gallery_repairphoto', label: 'Damage Image - Gallery' },
    deletion: { id: 'button_repairphoto_delete', label: 'Delete Image - Damage Reason' },
    missing: {
      id: 'label_repairphoto_nottaken',
      label: 'A Damage Reason Image Must Be Provided',
      onPhones: 'Image of Damage Must Be Provided',
    },
    isShown: isRepaired,
    isDemanded: isRepaired,
  },
  RepMaterial: {
    comment: 'Repair Material',
    section: 'div_repmaterial_photo',
    preview: 'repmaterial_image_preview',
    capture: { id: 'button_takephoto_repmaterial', label: 'Repair Material - Capture' },
    gallery: { id: 'button_gallery_repmaterial', label: 'Repair Material - Gallery' },
    deletion: { id: 'button_repmaterial_delete', label: 'Delete Image - Repair Material' },
    missing: { id: 'label_repmaterial_photo_nottaken', label: 'A Repair Material Image Must Be Provided' },
    isShown: isRepaired,
    isDemanded: isRepaired,
  },
  DamageSize: {
    comment: 'Damage Size',
    section: 'div_damagesize_photo',
    preview: 'damagesize_image_preview',
    capture: { id: 'button_takephoto_damagesize', label: 'Damage Size - Capture' },
    gallery: { id: 'button_gallery_damagesize', label: 'Damage Size - Gallery' },
    deletion: { id: 'button_damagesize_delete', label: 'Delete Image - Damage Size' },
    missing: { id: 'label_damagesize_photo_nottaken', label: 'A Damage Size Image Must Be Provided' },
    // A removal shows the photo as well, but only a repair can demand it.
    isShown: form => hasDamageSize(form, WorkItemType.Repair, WorkItemType.TyreRemoval),
    // Of the two states that show the field, 0 demands the photo and 1 leaves it to the fitter. A
    // repair with DamageSize 1 therefore has the section but can be saved without a photo.
    isDemanded: ({ workType, vehicleType }) => workType === WorkItemType.Repair && vehicleType?.DamageSize === 0,
  },
  TreadDepth: {
    comment: 'Tread Depth Gauge',
    section: 'div_treaddepth_photo',
    preview: 'treaddepth_image_preview',
    capture: { id: 'button_takephoto_treaddepth', label: 'Tread Depth Gauge - Capture' },
    gallery: { id: 'button_gallery_treaddepth', label: 'Tread Depth Gauge - Gallery' },
    deletion: { id: 'button_treaddepth_delete', label: 'Delete Image - Tread Depth Gauge' },
    missing: { id: 'label_treaddepth_photo_nottaken', label: 'An Image Must Be Provided of the Tread Depth Gauge' },
    isShown: isWorkedOn,
    isDemanded: always,
  },
  TorqueWheelBefore: {
    comment: 'Torque Wheel Before',
    section: 'div_torquephoto_wheelbefore',
    preview: 'torque_wheelbefore_preview',
    capture: { id: 'button_takephoto_torque_wheelbefore', label: 'Torque Wheel Nut Before - Capture' },
    gallery: { id: 'button_gallery_torque_wheelbefore', label: 'Torque Wheel Nut Before - Gallery' },
    deletion: { id: 'button_torque_wheelbefore_delete', label: 'Delete Image - Torque Wheel Nut Before' },
    missing: { id: 'label_torque_wheelbefore_nottaken', label: 'A Torque Image Must Be Provided' },
    // Both photos of the torqued wheel, before and after, depend on the same field, so hiding
    // TorquedTo removes the pair.
    isShown: form => hasTorque(form, 'TorquedTo'),
    // With the wheel removed, "450.0" demands the photo, while "0.5" reads as 0 and doesn't.
    isDemanded: form => isTorqueChecked(form) && isAmount(form.torque),
  },
  Torque: {
    comment: 'Torque',
    section: 'div_torquephoto',
    preview: 'torque_preview',
    capture: { id: 'button_takephoto_torque', label: 'Torque Wrench - Capture' },
    gallery: { id: 'button_gallery_torque', label: 'Torque Wrench - Gallery' },
    deletion: { id: 'button_torque_delete', label: 'Delete Image - Torque Wrench' },
    missing: { id: 'label_torque_nottaken', label: 'A Torque Image Must Be Provided' },
    // Depends on the field of the wrench, not on TorquedTo, so it can stay while the photos of the
    // wheel are hidden.
    isShown: form => hasTorque(form, 'TorqueWrenchNumber'),
    // Leaves out isTorqueChecked, so this photo is demanded even where vehicleType is null or the
    // wheel wasn't removed. The text is tested besides the flag, so a flag left over from an
    // earlier torque demands nothing once the field is empty or 0.
    isDemanded: ({ torque }, { forceTorquePhoto }) => forceTorquePhoto && isAmount(torque),
  },
  TorqueTag: {
    comment: 'Torque Tag',
    section: 'div_torquephoto_tag',
    preview: 'torque_tag_preview',
    capture: { id: 'button_takephoto_torque_tag', label: 'Torque Tag - Capture' },
    gallery: { id: 'button_gallery_torque_tag', label: 'Torque Tag - Gallery' },
    deletion: { id: 'button_torque_tag_delete', label: 'Delete Image - Torque Tag' },
    missing: { id: 'label_torque_tag_nottaken', label: 'A Torque Tag Image Must Be Provided' },
    isShown: form => hasTorque(form, 'TorqueTagNumber'),
    // The tag has to begin with a number other than 0: "12A" demands a photo, "AB" doesn't.
    isDemanded: form => isTorqueChecked(form) && isAmount(form.torqueTag),
  },
  TorqueWheelAfter: {
    comment: 'Torque Wheel After',
    section: 'div_torquephoto_wheelafter',
    preview: 'torque_wheelafter_preview',
    capture: { id: 'button_takephoto_torque_wheelafter', label: 'Torque Wheel Nut After - Capture' },
    gallery: { id: 'button_gallery_torque_wheelafter', label: 'Torque Wheel Nut After - Gallery' },
    deletion: { id: 'button_torque_wheelafter_delete', label: 'Delete Image - Torque Wheel Nut After' },
    missing: { id: 'label_torque_wheelafter_nottaken', label: 'A Torque Image Must Be Provided' },
    isShown: form => hasTorque(form, 'TorquedTo'),
    // The same condition as for the photo before, so an entered torque demands both, and each is
    // reported until it has a photo of its own.
    isDemanded: form => isTorqueChecked(form) && isAmount(form.torque),
  },
  CompleteRep: {
    comment: 'Completed Repair',
    section: 'div_completerep_photo',
    preview: 'completerep_image_preview',
    capture: { id: 'button_takephoto_completerep', label: 'Completed Repair - Capture' },
    gallery: { id: 'button_gallery_completerep', label: 'Completed Repair - Gallery' },
    deletion: { id: 'button_completerep_delete', label: 'Delete Image - Completed Repair' },
    missing: { id: 'label_completerep_photo_nottaken', label: 'An Image Must Be Provided of the Completed Repair' },
    isShown: isRepaired,
    isDemanded: isRepaired,
  },
  TreadAfter: {
    several: true,
    comment: 'Tread After',
    section: 'div_treadafterphoto',
    preview: 'div_treadafter_previews',
    capture: { id: 'button_takephoto_treadafter', label: 'Tread After - Capture' },
    gallery: { id: 'button_gallery_treadafter', label: 'Tread After - Gallery' },
    deletion: { id: 'button_treadafter_delete', label: 'Delete Image - Tread After' },
    missing: { id: 'label_treadafter_nottaken', label: 'At Least One Tread Image Must Be Provided' },
    isShown: isWorkedOn,
    isDemanded: always,
  },
  SidewallAfter: {
    several: true,
    comment: 'Sidewall After',
    section: 'div_sidewallafterphoto',
    preview: 'div_sidewallafter_previews',
    capture: { id: 'button_takephoto_sidewallafter', label: 'Sidewall After - Capture' },
    gallery: { id: 'button_gallery_sidewallafter', label: 'Sidewall After - Gallery' },
    deletion: { id: 'button_sidewallafter_delete', label: 'Delete Image - Sidewall After' },
    missing: { id: 'label_sidewallafter_nottaken', label: 'At Least One Sidewall Image Must Be Provided' },
    isShown: isWorkedOn,
    isDemanded: always,
  },
  WheelnutAfter: {
    several: true,
    comment: 'Wheel Nut After',
    section: 'div_wheelnutafterphoto',
    preview: 'div_wheelnutafter_previews',
    capture: { id: 'button_takephoto_wheelnutafter', label: 'Wheelnut After - Capture' },
    gallery: { id: 'button_gallery_wheelnutafter', label: 'Wheelnut After - Gallery' },
    deletion: { id: 'button_wheelnutafter_delete', label: 'Delete Image - Wheel Nut After' },
    missing: { id: 'label_wheelnutafter_nottaken', label: 'At Least One Wheelnut Image Must Be Provided' },
    isShown: isWorkedOn,
    isDemanded: always,
  },
  RemovedDamageSize: {
    comment: 'Removed Damage Size',
    section: 'div_removedtyredetails_damagesize_photo',
    preview: 'damagesize_removedtyredetails_image_preview',
    capture: { id: 'button_removedtyredetails_takephoto_damagesize', label: 'Damage Size - Capture' },
    gallery: { id: 'button_removedtyredetails_gallery_damagesize', label: 'Damage Size - Gallery' },
    deletion: { id: 'button_removedtyredetails_damagesize_delete', label: 'Delete Image - Damage Size' },
    missing: {
      id: 'label_removedtyredetails_damagesize_photo_nottaken',
      label: 'A Damage Size Image Must Be Provided',
    },
    // Only a fit shows it, so it never appears together with DamageSize, which needs a repair or a
    // removal.
    isShown: form => hasDamageSize(form, WorkItemType.TyreFit),
    isDemanded: never,
  },
  TreadDepthRem: {
    comment: 'Tread Depth Gauge(Removed)',
    section: 'div_removedtyredetails_treaddepth_photo',
    preview: 'removed_treaddepth_image_preview',
    capture: { id: 'button_removed_takephoto_treaddepth', label: 'Tread Depth Gauge - Capture' },
    gallery: { id: 'button_removed_gallery_treaddepth', label: 'Tread Depth Gauge - Gallery' },
    deletion: { id: 'button_removed_treaddepth_delete', label: 'Delete Image - Tread Depth Gauge' },
    missing: { id: 'removed_label_treaddepth_photo_nottaken', label: 'A Tread Depth Gauge Image Must Be Provided' },
    // Null is excluded here because hasTorque would let it through: null isn't a removal, and no
    // field is given that could be hidden.
    isShown: form => form.workType !== null && hasTorque(form),
    // Other work types may show the photo, but only a fit that took a tyre off demands it.
    isDemanded: ({ workType, noTyreRemoved }) => workType === WorkItemType.TyreFit && !noTyreRemoved,
  },
} satisfies Record<string, Kind>

/**
 * The table is checked with satisfies rather than annotated as a Record, which keeps its keys as
 * literals. A new entry thus extends this union, and with it the keys that byKind must have.
 */
export type PhotoKind = keyof typeof photoKinds

/** The wheel's photos as the screen shows them. */
export interface TypedPhotos {
  /**
   * Every kind needs a list, empty if there is no photo, because findMissing reads the length
   * without a check.
   */
  byKind: Record<PhotoKind, { id: number; image: string }[]>
  /** The fitter has entered a torque without a photo of the wrench, so that one is demanded. */
  forceTorquePhoto: boolean
}

/**
 * The cast restores the key type, which Object.entries widens to string, and gives all entries the
 * shape of Kind, so that optional members such as several can be read from each. The order is that
 * of the table.
 */
export const kinds = Object.entries(photoKinds) as [PhotoKind, Kind][]

/**
 * Mandatory photos count only while additional photos are enabled at all; with either switch off,
 * neither finder reports anything.
 */
const areDemanded = ({ settings }: PhotoForm) =>
  settings.AdditionalPhotosEnabled === true && settings.AdditionalPhotosMandatory === true

/**
 * Keeps the order of the candidates, so the missing kinds come out in the order of the form.
 */
function findMissing(form: PhotoForm, photos: TypedPhotos, candidates: typeof kinds): PhotoKind[] {
  if (!areDemanded(form)) return []
  return candidates
    .filter(([kind, { isShown, isDemanded }]) => {
      // One photo is enough, also for kinds that can have several.
      const isMissing = !photos.byKind[kind].length
      // The check of isShown is essential: for a removal with the wheel off and the tag "12A",
      // isDemanded of TorqueTag is true, and only hasTorque keeps the photo from being demanded.
      return isMissing && isShown(form) && isDemanded(form, photos)
    })
    .map(([kind]) => kind)
}

/**
 * Compares the functions themselves, not their results, and so picks RepairPhoto, RepMaterial and
 * CompleteRep once, when the module loads.
 */
const repairKinds = kinds.filter(([, { isShown }]) => isShown === isRepaired)
/**
 * The exact complement of the repair kinds, so a new kind is always covered by one of the two
 * finders.
 */
const otherKinds = kinds.filter(([, { isShown }]) => isShown !== isRepaired)

/**
 * Finds the photos without which the wheel can't be saved, except those of a repair. Photos that the form hides are not
 * demanded, but those of the removed tyre are, even while its dialog is closed.
 */
export const findMissingPhotos = (form: PhotoForm, photos: TypedPhotos) =>
  form.inspection ? [] : findMissing(form, photos, otherKinds)

/** Finds the missing photos of a repair, which an inspection demands too. */
export const findMissingRepairPhotos = (form: PhotoForm, photos: TypedPhotos) => findMissing(form, photos, repairKinds)
