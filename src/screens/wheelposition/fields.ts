import type { Choice } from '@/database/query'
import { flagOf, isSet } from '@/database/text'
import { answer, choice, reading, tick, words, wordsOrNull, type Cell } from '@/jobs/cells'

/** The type of a field's value, by the kind of the field. Numbers are kept as the text that was typed. */
interface ValueOf {
  text: string
  number: string
  /** A barcode, scanned or typed. It is a text, since leading zeros count. */
  code: string
  digits: string
  /** A text of several lines. */
  words: string
  /** A part of the tyre's identity, chosen from the catalogue. Each choice narrows the next one. */
  tyre: Choice | null
  /** 1 means a new tyre, 2 a remould. */
  neworremould: 1 | 2 | null
  list: number | null
  wheel: string | null
  several: number[]
  tick: boolean
  /** Null means that the question is not answered yet. */
  answer: boolean | null
}

type Kind = keyof ValueOf

interface FieldOf<Of extends Kind> {
  kind: Of
  /** The column of the work item that stores the value. Null means that no column takes it as it stands. */
  cell: Cell<ValueOf[Of]> | null
  /** How many characters the field takes. */
  most?: number
  /** A higher number becomes this one as it is typed. */
  ceiling?: number
  /** How many decimals and whole digits stay when the fitter leaves the field. */
  rounded?: readonly [decimals: number, whole: number]
  /** The field is hidden until the type of the work or of the vehicle shows it. "phone" means on phones only. */
  hidden?: true | 'phone'
  /**
   * The field must be filled in until the type of the work or of the vehicle says otherwise. "tabletOrRoad" means on
   * tablets, and on phones for road vehicles.
   */
  marked?: true | 'tablet' | 'tabletOrRoad'
}

export type Field = { [Of in Kind]: FieldOf<Of> }[Kind]

const empty: ValueOf = {
  text: '',
  number: '',
  code: '',
  digits: '',
  words: '',
  tyre: null,
  neworremould: null,
  list: null,
  wheel: null,
  several: [],
  tick: false,
  answer: null,
}

/** For columns in which the server has 0 instead of no value. */
const unlessZero = <Value>({ column, shown, stored }: Cell<Value>): Cell<Value> => ({
  column,
  stored,
  shown: value => shown(Number(value) === 0 ? null : value),
})
/** The server has -1 instead of no destination. */
const casingDestination: Cell<number | null> = {
  ...choice('casingdestinationid'),
  shown: stored => (Number(stored) > 0 ? Number(stored) : null),
}
const asTyped = (column: 'barcode' | 'casingbarcode'): Cell<string> => ({
  column,
  shown: stored => (isSet(stored) ? String(stored) : ''),
  stored: typed => typed,
})

const depth = { kind: 'number', rounded: [1, 3] } as const
const pressure = { kind: 'number', rounded: [2, 3] } as const

/** The fields of the work. Their ids on the page end with the key. */
const workFields = {
  changewheelposition: { kind: 'tick', cell: null },
  wheelpositionoverride: { kind: 'wheel', marked: true, cell: null },
  worktype: { kind: 'list', marked: true, cell: choice('workitemtypeid') },
  wmsfitcop: { kind: 'answer', hidden: true, cell: answer('WmsFitCop') },
  swapfromposition: {
    kind: 'wheel',
    hidden: true,
    cell: {
      column: 'swapfromposition',
      shown: stored => (isSet(stored) ? String(stored) : null),
      stored: wheel => wheel ?? '',
    },
  },
  '30MinRetorque': { kind: 'answer', cell: null },
  damagesize: { kind: 'number', ceiling: 999.9, hidden: true, cell: reading('DamageSize') },
  tyreremovalreason: { kind: 'several', hidden: true, marked: true, cell: null },
  othertyreremovalreason: { kind: 'text', most: 100, marked: true, cell: words('othertyreremovalreason') },
  brand: { kind: 'tyre', marked: true, cell: null },
  size: { kind: 'tyre', marked: true, cell: null },
  pattern: { kind: 'tyre', marked: true, cell: null },
  loadindex: { kind: 'tyre', marked: true, cell: null },
  speedrating: { kind: 'tyre', marked: true, cell: null },
  neworremould: { kind: 'neworremould', marked: true, cell: null },
  plyrating: { kind: 'number', most: 10, rounded: [2, 7], hidden: true, cell: unlessZero(reading('plyrating')) },
  hasbeenregrooved: { kind: 'tick', cell: tick('hasbeenregrooved') },
  serialnumber: { kind: 'text', most: 200, marked: 'tablet', cell: words('serialnumber') },
  dotcode: { kind: 'digits', most: 4, cell: wordsOrNull('dotCode') },
  treaddepthouter: { ...depth, cell: reading('treaddepthouter') },
  treaddepthmiddle: { ...depth, marked: true, cell: reading('treaddepthmiddle') },
  treaddepthinner: { ...depth, cell: reading('treaddepthinner') },
  regroovedto: { kind: 'number', marked: true, cell: reading('TreadDepth_RegroovedTo') },
  pressure: { ...pressure, cell: reading('pressure') },
  pressureafter: { ...pressure, cell: reading('PressureAfter') },
  repairtype: { kind: 'list', hidden: true, cell: choice('RepairTypeId') },
  repairreason: { kind: 'list', hidden: true, cell: choice('DamageReason') },
  barcode: { kind: 'code', most: 100, cell: asTyped('barcode') },
  casingbarcode: { kind: 'code', most: 100, hidden: true, cell: asTyped('casingbarcode') },
  nocasingbarcode: { kind: 'tick', hidden: true, cell: null },
  thirdpartycasingbarcode: { kind: 'text', most: 100, hidden: true, cell: wordsOrNull('ThirdPartyCasingBarcode') },
  casingdestination: { kind: 'list', hidden: true, marked: true, cell: casingDestination },
  casingstockid: { kind: 'list', marked: true, cell: null },
  wheelremoved: {
    kind: 'answer',
    // A stored No shows as no answer, so that the fitter has to answer again.
    cell: { column: 'wheelremoved', shown: stored => answer('wheelremoved').shown(stored) || null, stored: flagOf },
  },
  wheelnuttorque: { kind: 'number', rounded: [1, 4], cell: reading('torque') },
  torquetag: { kind: 'text', most: 100, cell: words('torquetag') },
  torquewrenchnumber: { kind: 'text', most: 100, cell: words('torquewrenchnumber') },
  tyrecondition: { kind: 'list', cell: unlessZero(choice('TyreCondition')) },
  serviceable: { kind: 'answer', hidden: true, cell: answer('TyreServiceable') },
  followupworkrequired: { kind: 'tick', hidden: true, cell: tick('followupworkrequired') },
  createfollowupjob: { kind: 'tick', hidden: true, cell: tick('CreateFollowupWork') },
  worktodo: { kind: 'list', hidden: true, cell: choice('followUpWorkOption') },
  workpriority: { kind: 'list', hidden: true, cell: choice('workPriority') },
  additionaldetails: { kind: 'words', most: 400, cell: words('comments') },
  notyreremoved: { kind: 'tick', cell: tick('notyreremoved') },
  extensiontype: { kind: 'list', cell: choice('ExtensionTypeId') },
} satisfies Record<string, Field>

/** The fields of the tyre that came off. Their ids have `removedtyredetails_` before the key. */
const removedFields = {
  tyreremovalreason: { kind: 'several', marked: true, cell: null },
  othertyreremovalreason: { kind: 'text', most: 100, marked: true, cell: words('othertyreremovalreason') },
  damagesize: { kind: 'number', ceiling: 999.9, hidden: true, cell: reading('DamageSize') },
  removalreason: { kind: 'list', hidden: true, cell: choice('DamageReason') },
  casingdestination: { kind: 'list', marked: true, cell: casingDestination },
  casingstockid: { kind: 'list', marked: true, cell: null },
  brand: { kind: 'tyre', marked: true, cell: null },
  size: { kind: 'tyre', marked: 'tabletOrRoad', cell: null },
  pattern: { kind: 'tyre', cell: null },
  loadindex: { kind: 'tyre', cell: null },
  speedrating: { kind: 'tyre', cell: null },
  neworremould: { kind: 'neworremould', cell: null },
  hasbeenregrooved: { kind: 'tick', cell: tick('hasbeenregrooved') },
  plyrating: { kind: 'number', most: 10, rounded: [2, 7], hidden: 'phone', cell: unlessZero(reading('plyrating')) },
  serialnumber: { kind: 'text', most: 200, cell: words('serialnumber') },
  dotcode: { kind: 'digits', most: 4, cell: wordsOrNull('dotCode') },
  treaddepthouter: { ...depth, cell: reading('treaddepthouter') },
  treaddepthmiddle: { ...depth, cell: reading('treaddepthmiddle') },
  treaddepthinner: { ...depth, cell: reading('treaddepthinner') },
  casingbarcode: { kind: 'code', most: 100, cell: asTyped('casingbarcode') },
  nocasingbarcode: { kind: 'tick', cell: null },
  thirdpartycasingbarcode: { kind: 'text', most: 100, cell: wordsOrNull('ThirdPartyCasingBarcode') },
  tyrecondition: { kind: 'list', cell: unlessZero(choice('TyreCondition')) },
  additionaldetails: { kind: 'words', most: 400, cell: words('comments') },
} satisfies Record<string, Field>

export const fieldsOf = { work: workFields, removed: removedFields }

export type Part = keyof typeof fieldsOf
export type Key<Of extends Part> = keyof (typeof fieldsOf)[Of] & string
export type Values<Of extends Part> = {
  [Name in Key<Of>]: (typeof fieldsOf)[Of][Name] extends { kind: infer K extends Kind } ? ValueOf[K] : never
}

/** The keys of all fields of these kinds. */
export type KeyOfKind<Of extends Kind> = {
  [In in Part]: { [Name in Key<In>]: (typeof fieldsOf)[In][Name] extends { kind: Of } ? Name : never }[Key<In>]
}[Part]

export interface FieldState {
  isShown: boolean
  isMarked: boolean
  /** The last save asked for the field, and it was empty. */
  isMissing: boolean
}

export const entriesOf = <Of extends Part>(part: Of) => Object.entries(fieldsOf[part]) as [Key<Of>, Field][]

export const emptyValues = <Of extends Part>(part: Of) =>
  Object.fromEntries(
    entriesOf(part).map(([key, { kind }]) => [key, kind === 'several' ? [] : empty[kind]]),
  ) as Values<Of>

export function firstStates<Of extends Part>(part: Of, isPhone: boolean, isRoad: boolean) {
  const marks = { tablet: !isPhone, tabletOrRoad: !isPhone || isRoad }
  return Object.fromEntries(
    entriesOf(part).map(([key, { hidden, marked = false }]): [Key<Of>, FieldState] => [
      key,
      {
        isShown: hidden === undefined || (hidden === 'phone' && !isPhone),
        isMarked: typeof marked === 'string' ? marks[marked] : marked,
        isMissing: false,
      },
    ]),
  ) as Record<Key<Of>, FieldState>
}

export const isEmpty = (value: ValueOf[Kind]) =>
  value === null || value === '' || (Array.isArray(value) && !value.length)
