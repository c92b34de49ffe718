/*
 * Sets the order, grouping and width of the fields on the wheel form, as plain data without any
 * logic of display. The form for the work is a list of sections, one for road vehicles and one for
 * the other families, and both are built from shared pieces so that common parts stay alike. The
 * removed tyre has a flat list of cells without headings. Each field needs exactly one place in
 * each layout, apart from the retorque, which stands among the services.
 */
import type { Key } from './fields'
import type { Visit } from './form'
import type { PhotoKind } from './photoKinds'

/** A field with its width: in sixths of a row on a phone, in twelfths on a tablet. */
type Cell<Name extends string> = readonly [key: Name, phone?: number, tablet?: number]

type Heading =
  | 'work'
  | 'tyre'
  | 'tread'
  | 'wheelnuts'
  | 'casing'
  | 'condition'
  | 'photos'
  | 'removedtyre'
  | 'photosbefore'
  | 'torquephotos'
  | 'photosafter'
  | 'repair'

/** A part of the form with a heading. It is shown if anything in it is. */
export interface Section {
  /**
   * The services, the general photos and the added stock appear below with a heading alone, so
   * their contents do not come from these tables.
   */
  heading: Heading | 'services' | 'goods' | 'stockadded'
  /**
   * The keys are checked against the fields of the work, so a misspelt name does not compile.
   */
  fields?: readonly Cell<Key<'work'>>[]
  photos?: readonly PhotoKind[]
}

/**
 * On a tablet the pattern, load index and speed rating fill one row: 6 + 3 + 3 = 12. On a phone
 * the pattern takes all 6 sixths and the other two share the next row. `as const` keeps the exact
 * names and pairs, without which the spread into a section would not fit the type of its cells.
 */
const identity = [
  ['brand', 6, 6],
  ['size', 6, 6],
  ['pattern', 6, 6],
  ['loadindex', 3, 3],
  ['speedrating', 3, 3],
  ['neworremould', 3, 3],
  ['hasbeenregrooved', 3, 3],
] as const
/**
 * These open the tyre section for road vehicles, but stand below the type of the work for the
 * others.
 */
const reasons = [
  ['tyreremovalreason', 6, 6],
  ['othertyreremovalreason', 6, 6],
] as const
const barcode = ['barcode', 6, 6] as const

const photosBefore: Section = { heading: 'photosbefore', photos: ['TreadBefore', 'SidewallBefore', 'WheelnutBefore'] }
/**
 * Kept apart from the shared runs of sections because its place differs: after the general photos
 * for road vehicles, and straight after the repair for the others.
 */
const removedTyre: Section = { heading: 'removedtyre', fields: [['notyreremoved', 6, 4]] }

/**
 * The run of sections that both forms have in the same order. A change here moves fields for all
 * families.
 */
const casingToPhotos: readonly Section[] = [
  {
    heading: 'casing',
    fields: [
      ['casingbarcode', 6, 6],
      ['nocasingbarcode', 6, 6],
      ['thirdpartycasingbarcode', 6, 6],
      ['casingdestination', 6, 6],
      ['casingstockid', 6, 6],
    ],
  },
  {
    heading: 'wheelnuts',
    fields: [
      ['wheelremoved', 6, 6],
      ['wheelnuttorque', 6, 6],
      ['torquetag', 3, 6],
      ['torquewrenchnumber', 3, 6],
    ],
  },
  { heading: 'torquephotos', photos: ['TorqueWheelBefore', 'Torque', 'TorqueTag', 'TorqueWheelAfter'] },
  {
    heading: 'condition',
    fields: [
      ['tyrecondition', 6, 6],
      ['serviceable', 6, 6],
      ['followupworkrequired', 6, 6],
      ['createfollowupjob', 6, 6],
      ['worktodo', 6, 6],
      ['workpriority', 6, 6],
      ['additionaldetails', 6, 12],
    ],
  },
  { heading: 'photos' },
]
/**
 * Both forms end with these.
 */
const photosAfterAndGoods: readonly Section[] = [
  { heading: 'photosafter', photos: ['CompleteRep', 'TreadAfter', 'SidewallAfter', 'WheelnutAfter'] },
  { heading: 'goods', fields: [['extensiontype', 6, 8]] },
  { heading: 'stockadded' },
]

/**
 * The three tread depths fill a row on either device: 3 × 2 sixths on a phone and 3 × 4 twelfths
 * on a tablet.
 */
const roadSections: readonly Section[] = [
  {
    heading: 'work',
    fields: [
      ['changewheelposition', 6, 6],
      ['wheelpositionoverride', 6, 6],
      ['worktype', 6, 6],
      ['wmsfitcop', 6, 6],
      ['swapfromposition', 6, 6],
    ],
  },
  photosBefore,
  { heading: 'services' },
  {
    heading: 'repair',
    fields: [
      ['damagesize', 6, 4],
      ['repairtype', 6, 4],
      ['repairreason', 6, 4],
    ],
    photos: ['RepairPhoto', 'RepMaterial', 'DamageSize'],
  },
  {
    heading: 'tyre',
    fields: [...reasons, ...identity, ['plyrating', 3, 3], ['serialnumber', 4, 4], ['dotcode', 2, 2]],
  },
  {
    heading: 'tread',
    fields: [
      ['treaddepthouter', 2, 4],
      ['treaddepthmiddle', 2, 4],
      ['treaddepthinner', 2, 4],
      ['regroovedto', 6, 4],
      ['pressure', 3, 3],
      ['pressureafter', 3, 3],
      barcode,
    ],
    photos: ['TreadDepth'],
  },
  ...casingToPhotos,
  removedTyre,
  ...photosAfterAndGoods,
]

/**
 * Fields that the type of the work shows stand below it here, so that nothing above it moves. "treaddepthinner" is the
 * centre of the tread on these vehicles, and comes first.
 */
const offRoadSections: readonly Section[] = [
  {
    heading: 'work',
    fields: [
      ['changewheelposition', 6, 6],
      ['wheelpositionoverride', 6, 6],
      ['worktype', 6, 8],
      ['pressure', 6, 4],
      ['wmsfitcop', 6, 6],
      ['swapfromposition', 6, 6],
      ...reasons,
    ],
  },
  photosBefore,
  {
    heading: 'repair',
    fields: [
      ['repairtype', 6, 4],
      ['repairreason', 6, 4],
      ['damagesize', 6, 4],
    ],
    photos: ['RepairPhoto', 'RepMaterial', 'DamageSize'],
  },
  removedTyre,
  { heading: 'tyre', fields: [...identity, ['plyrating', 3, 3]] },
  { heading: 'services' },
  {
    heading: 'tread',
    fields: [
      ['serialnumber', 4, 3],
      ['dotcode', 2, 3],
      ['treaddepthinner', 2, 2],
      ['treaddepthmiddle', 2, 2],
      ['treaddepthouter', 2, 2],
      ['regroovedto', 6, 3],
      ['pressureafter', 6, 3],
      barcode,
    ],
    photos: ['TreadDepth'],
  },
  ...casingToPhotos,
  ...photosAfterAndGoods,
]

/**
 * Agricultural and plant vehicles share one layout. A vehicle whose type could not be read counts
 * as `default` and gets the road layout.
 */
export const sectionsOf = (family: Visit['family']) => (family === 'default' ? roadSections : offRoadSections)

/**
 * In the order for road vehicles, from the outer side inwards.
 */
const depths: readonly Cell<Key<'removed'>>[] = [
  ['treaddepthouter', 2, 3],
  ['treaddepthmiddle', 2, 3],
  ['treaddepthinner', 2, 3],
]

/**
 * The keys have no `removedtyredetails_` prefix here, though the texts need it. `toReversed` gives
 * a copy, so the centre depth comes first off the road while the shared list keeps its order;
 * reversing in place would flip it at every call.
 */
export const removedLayout = (family: Visit['family']): readonly Cell<Key<'removed'>>[] => [
  ['tyreremovalreason', 6, 6],
  ['othertyreremovalreason', 6, 6],
  ['damagesize', 6, 6],
  ['removalreason', 6, 6],
  ['casingdestination', 6, 6],
  ['brand', 6, 6],
  ['size', 6, 6],
  ['pattern', 6, 6],
  ['loadindex', 3, 3],
  ['speedrating', 3, 3],
  ['neworremould', 3, 4],
  ['hasbeenregrooved', 3, 4],
  ['plyrating', 6, 4],
  ['serialnumber', 4, 4],
  ['dotcode', 2, 3],
  ...(family === 'default' ? depths : depths.toReversed()),
  ['casingstockid', 6, 12],
  ['casingbarcode', 6, 7],
  ['nocasingbarcode', 6, 5],
  ['thirdpartycasingbarcode', 6, 7],
  ['tyrecondition', 6, 5],
  ['additionaldetails', 6, 12],
]
