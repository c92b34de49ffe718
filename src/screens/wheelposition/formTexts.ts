/*
 * Puts together the words that the wheel form shows and finds the label and placeholder of a field
 * in them. `useFormTexts` merges the English table, the translated texts and the few words that
 * depend on the layout into one computed object. `labelOf` and `placeholderOf` then look a field
 * up in that object by its name, first through a table of exceptions and otherwise by a key made
 * from the name. A field of the removed tyre has the prefix `removedtyredetails_` in its name. The
 * lookups keep no state, so a caller has to pass the current value of the computed texts each
 * time.
 */
import { computed } from 'vue'
import { useTexts } from '@/components/texts'
import { centreTexts, wheelPositionTexts } from './texts'

/** These texts are English in every language. */
const wheelPositionEnglish = {
  label_wmsfitcop: 'Fitting WMS COP Item?',
  label_damagesize: 'Damage Size (mm):',
  label_loadindex: 'Load Index:',
  label_speedrating: 'Speed Rating:',
  label_dotcode: 'Dot Code:',
  label_pressureafter: 'Pressure After:',
  label_repairtype: 'Repair Type',
  label_repairreason: 'Damage Reason',
  label_nocasingbarcode: 'Casing Barcode Unavailable',
  label_thirdpartycasingbarcode: 'Third Party Casing Barcode:',
  label_casingstockid: 'Casing Stock ID',
  label_tyrecondition: 'Tyre Condition:',
  label_serviceable: 'Is Tyre Serviceable?',
  label_createfollowupjob: 'Create Follow up Work?',
  label_worktodo: 'Follow Up Work To Do:',
  label_workpriority: 'Follow Up Work Priority:',
  label_extensiontype: 'Extension Type',
  label_removedtyredetails_damagesize: 'Damage Size (mm):',
  label_removedtyredetails_removalreason: 'Damage Reason',
  label_removedtyredetails_loadindex: 'Load Index:',
  label_removedtyredetails_speedrating: 'Speed Rating:',
  label_removedtyredetails_plyrating: 'Ply Rating:',
  label_removedtyredetails_dotcode: 'Dot Code',
  label_removedtyredetails_casingstockid: 'Casing Stock ID',
  label_removedtyredetails_nocasingbarcode: 'Casing Barcode Unavailable',
  label_removedtyredetails_thirdpartycasingbarcode: 'Third Party Casing Barcode',
  label_removedtyredetails_tyrecondition: 'Tyre Condition:',
  placeholder_damagesize: 'Damage Size',
  placeholder_casingdestination: 'Casing Destination',
  placeholder_tyrecondition: 'Tyre Condition...',
  placeholder_worktodo: 'Work To Do...',
  placeholder_workpriority: 'Work Priority...',
  button_takephoto_gallery: 'Select From Gallery',
  div_deletephoto: 'Delete Photo',
  div_deletephoto_gallery: 'Remove Gallery Photo',
  modal_overridetorquetimes: 'Override Torque Data Timestamps',
  modal_checktyredetail: 'Work Type has changed. Please ensure all relevant tyre detail is captured and correct.',
  warning_atleastonetread: 'At least one tread depth must be entered',
  warning_repairphotos: 'Repair photos must be provided',
  warning_nocasingstockids: 'No Casing Stock IDs match the size provided.',
  warning_tyrestock: 'A Tyre Stock Item Must be Allocated.',
  warning_additionalstock: 'Failed to find additional stock added matching highlighted goods/services selected.',
  warning_ancillarystock: 'Failed to find ancillary stock added matching the highlighted goods/services selected.',
  warning_wheelstock: 'Failed to find wheel stock added matching the highlighted goods/services selected.',
  warning_wheelgood: 'The Wheel checkbox in Goods Supplied must be selected when a wheel is fitted',
  heading_stockadded: 'Stock Added:',
  button_ancillarystock: 'Add Ancillary Items',
  text_deletestock: 'Are you sure you wish to delete this stock item from this job and wheel position?',
  text_changeworktype:
    'Are you sure you wish to change this work type? This will remove the allocation of any assigned tyre stock against this position.',
  text_changefitcop:
    'This will remove the allocation of any assigned tyre stock against this position. Do you wish to continue?',
}

/** The text keys of fields whose label has another key than `label_` and the name. */
const labelKeys: Record<string, string> = {
  changewheelposition: 'label_wrongwheelposition',
  hasbeenregrooved: 'label_regrooved',
  regroovedto: 'placeholder_regroovedto',
  removedtyredetails_othertyreremovalreason: 'label_removedtyredetails_tyreremovalreason',
  removedtyredetails_hasbeenregrooved: 'label_removedtyredetails_regrooved',
}

/**
 * The text keys of fields whose placeholder has another key than `placeholder_` and the name.
 * Several fields can share one text: both wheel fields use `placeholder_wheelposition`. For
 * `removedtyredetails_brand` the key is `placeholder_findbrand`, the same as for `brand`. A field
 * that is not listed and has no placeholder text falls back to its label, so `dotcode` turns "Dot
 * Code:" into "Dot Code".
 */
const placeholderKeys: Record<string, string> = {
  wheelpositionoverride: 'placeholder_wheelposition',
  swapfromposition: 'placeholder_wheelposition',
  tyreremovalreason: 'placeholder_reason',
  othertyreremovalreason: 'placeholder_reason',
  brand: 'placeholder_findbrand',
  size: 'placeholder_findsize',
  pattern: 'placeholder_findpattern',
  removedtyredetails_tyreremovalreason: 'placeholder_reason',
  removedtyredetails_othertyreremovalreason: 'placeholder_reason',
  removedtyredetails_damagesize: 'placeholder_damagesize',
  removedtyredetails_brand: 'placeholder_findbrand',
  removedtyredetails_size: 'placeholder_findsize',
  removedtyredetails_pattern: 'placeholder_findpattern',
  removedtyredetails_serialnumber: 'placeholder_serialnumber',
  removedtyredetails_tyrecondition: 'placeholder_tyrecondition',
}

/**
 * What the choice of words depends on. `readVisit` works out both values when a wheel is opened.
 */
interface Layout {
  isPhone: boolean
  /**
   * Only the difference between `default` and the other two matters for the texts.
   */
  family: 'default' | 'agricultural' | 'plant'
}

/**
 * The record is partial because a name can have no text at all. Lookups therefore need a fallback:
 * `labelOf` gives an empty string for `30MinRetorque`.
 */
export type FormTexts = Partial<Record<string, string>>

/** Gives the texts for the form's layout. `layout` gives undefined until the form is open. */
export function useFormTexts(layout: () => Layout | undefined) {
  const texts = useTexts(wheelPositionTexts)
  const centre = useTexts(centreTexts)
  // `layout` is called inside the computed, so that the texts follow a change of the layout as
  // well as one of the language. Reading it once outside would fix the words at what they were
  // before the form was open.
  return computed(() => {
    // Until the form is open, the words are those of a road vehicle on a tablet.
    const { isPhone, family } = layout() ?? { isPhone: false, family: 'default' }
    // A later spread wins over an earlier one, so the order matters: a translated text replaces
    // the English one of the same key, and the words for a layout replace both. A condition that
    // is false spreads nothing. For example, `label_removedtyredetails_removalreason` starts as
    // "Damage Reason" and becomes "Removal Reason" only for the default family on a tablet; on a
    // phone that line adds nothing.
    return {
      ...wheelPositionEnglish,
      ...texts.value,
      ...(family !== 'default' && centre.value),
      ...(family === 'default' && !isPhone && { label_removedtyredetails_removalreason: 'Removal Reason' }),
      ...(isPhone && { placeholder_removedtyredetails_casingbarcode: texts.value.label_barcode }),
    }
  })
}

/** Gives the label of a field. The field's ids on the page end with `name`. */
export const labelOf = (texts: FormTexts, name: string) => texts[labelKeys[name] ?? `label_${name}`] ?? ''

/** Gives what the field shows while it is empty. Without a text of its own that is its label. */
export const placeholderOf = (texts: FormTexts, name: string) =>
  (texts[placeholderKeys[name] ?? `placeholder_${name}`] ?? labelOf(texts, name)).replace(/\s*:$/, '')
