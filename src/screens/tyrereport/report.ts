import { transaction, type Queries } from '@/database/connection'
import { WorkItemType } from '@/database/kinds'
import type { Choice } from '@/database/query'
import { encodeText } from '@/database/text'
import { answer, choice, reading, tick, wordsOrNull, type Cell } from '@/jobs/cells'
import { ProcessQuickInspections, RetrieveDetailsFromDatabase, type Cells } from '@/jobs/inspectionItems'
import { loadInspectionPhotos, saveInspectionPhotos, type InspectionPhoto } from '@/jobs/inspectionPhotos'
import { currentJob } from '@/jobs/currentJob'
import type { WorkItem } from '@/jobs/workItems'
import { GetTabletTyreConditions } from '@/reference/choices'
import { companySettings, type CompanySettings } from '@/server/companySettings'
import { nullIfFailed } from '@/server/failures'
import { currentFieldRules } from '@/vehicles/type'
import { isField, stateOf, type Field, type FieldRules } from './fields'

/**
 * What the fitter finds at one wheel. Readings stay texts as he types them. The tyre has the values that are stored.
 */
export type TyreReportRow = {
  wheelPosition: string
  treadDepthInner: string
  treadDepthMiddle: string
  treadDepthOuter: string
  pressure: string
  pressureAfter: string
  isRegrooved: boolean
  TyreServiceable: boolean | null
  tyreCondition: number | null
  followUpWorkRequired: boolean
  comments: string
  brandId: number | null
  sizeId: number | null
  patternId: number | null
  /** An empty text means that the product has none, and null that it is not known. */
  loadIndex: string | null
  speedRating: string | null
  isNew: string | null
  isRemould: string | null
  plyRating: string
  dotCode: string
}

/** Stores a text as it is. An empty one is a value too. */
const textOrNull = (column: Cell<unknown>['column']): Cell<string | null> => ({
  column,
  shown: stored => stored as string | null,
  stored: text => text && encodeText(text),
})

const cells: Cells<TyreReportRow> = {
  treadDepthInner: reading('treaddepthinner'),
  treadDepthMiddle: reading('treaddepthmiddle'),
  treadDepthOuter: reading('treaddepthouter'),
  pressure: reading('pressure'),
  pressureAfter: reading('PressureAfter'),
  isRegrooved: tick('hasbeenregrooved'),
  TyreServiceable: answer('TyreServiceable'),
  tyreCondition: choice('TyreCondition'),
  followUpWorkRequired: tick('followupworkrequired'),
  comments: wordsOrNull('comments'),
  brandId: choice('tyrebrandid'),
  sizeId: choice('tyresizeid'),
  patternId: choice('tyrepatternid'),
  loadIndex: textOrNull('LoadSpeedIndex'),
  speedRating: textOrNull('SpeedRating'),
  isNew: textOrNull('isnew'),
  isRemould: textOrNull('isremould'),
  plyRating: reading('plyrating'),
  dotCode: wordsOrNull('dotCode'),
}

export interface TyreReport {
  settings: CompanySettings
  rules: FieldRules
  conditions: readonly Choice[]
  rows: TyreReportRow[]
  photos: InspectionPhoto[]
}

/**
 * Reads all that the screen shows. If the rules of the vehicle type, the conditions or the photos can't be read, it
 * goes on without them.
 */
export async function openReport(): Promise<TyreReport> {
  const settings = companySettings()
  const vehicleType = await nullIfFailed(currentFieldRules(settings))
  const conditions = (await nullIfFailed(GetTabletTyreConditions())) ?? []
  return {
    settings,
    rules: { vehicleType, isAudit: currentJob().inspection === 'audit' },
    conditions: conditions.map(({ id, conditionText }) => ({ value: id, text: conditionText })),
    rows: await RetrieveDetailsFromDatabase(currentJob().id, currentJob().vehicle?.wheelPositions ?? [], cells),
    photos: settings.AdditionalPhotosEnabled ? await loadInspectionPhotos(currentJob().id) : [],
  }
}

type CheckedParts = Pick<TyreReport, 'rules' | 'conditions' | 'photos' | 'settings'>

/** The server sends 0 or -1 for no brand or size. Do not use it for patterns: there are some with these numbers. */
const isNone = (id: number | null) => id === null || id <= 0

/** Tells for each field whether a wheel has no value. */
const isEmpty: Record<Field, (row: TyreReportRow, report: CheckedParts) => boolean> = {
  treadDepthInner: row => row.treadDepthInner === '',
  treadDepthMiddle: row => row.treadDepthMiddle === '',
  treadDepthOuter: row => row.treadDepthOuter === '',
  pressure: row => row.pressure === '',
  pressureAfter: row => row.pressureAfter === '',
  isRegrooved: () => false,
  TyreServiceable: row => row.TyreServiceable === null,
  tyreCondition: (row, { conditions }) =>
    conditions.length > 0 && !conditions.some(({ value }) => value === row.tyreCondition),
  brand: row => isNone(row.brandId),
  size: row => isNone(row.sizeId),
  pattern: row => row.patternId === null,
  loadindex: row => row.loadIndex === null,
  speedrating: row => row.speedRating === null,
  neworremould: row => row.isNew !== 'true' && row.isRemould !== 'true',
  plyrating: row => row.plyRating === '',
  dotcode: row => row.dotCode === '',
}

const mandatoryMessage = 'Mandatory fields must be provided and all tread depths must be entered per position.'

/** The checks of a save, in their order. The first one that a wheel fails stops the save with its message. */
export const checks = {
  fields: {
    message: mandatoryMessage,
    fields: ['treadDepthInner', 'treadDepthMiddle', 'treadDepthOuter', 'pressure', 'pressureAfter', 'tyreCondition'],
  },
  serviceable: {
    message: 'Please select either yes or no for the Is Tyre Servicable field.',
    fields: ['TyreServiceable'],
  },
  photos: { message: 'Photos must be taken.', fields: [] },
  identity: {
    message: mandatoryMessage,
    fields: ['brand', 'size', 'pattern', 'loadindex', 'speedrating', 'neworremould', 'plyrating', 'dotcode'],
  },
} as const satisfies Record<string, { message: string; fields: readonly Field[] }>

export type Check = keyof typeof checks

export const lacksField = (row: TyreReportRow, field: Field, report: CheckedParts) =>
  stateOf(field, report.rules).isNeeded && isEmpty[field](row, report)

const needsPhotos = ({ settings }: CheckedParts) =>
  settings.AdditionalPhotosEnabled === true && settings.AdditionalPhotosMandatory === true

export const failsCheck = (row: TyreReportRow, check: Check, report: CheckedParts): boolean =>
  check === 'photos'
    ? needsPhotos(report) && !report.photos.some(({ position }) => position === row.wheelPosition)
    : checks[check].fields.some(field => lacksField(row, field, report))

/** Tells whether something is known of the tyre, and nothing that is needed is missing. */
export const isIdentified = (row: TyreReportRow, report: CheckedParts) =>
  !failsCheck(row, 'identity', report) &&
  (['brand', 'size', 'dotcode'] as const).some(field => !isEmpty[field](row, report))

export function findRefusal(report: TyreReport): { check: Check; wheel: string } | null {
  for (const check of Object.keys(checks) as Check[]) {
    const row = report.rows.find(row => failsCheck(row, check, report))
    if (row) return { check, wheel: row.wheelPosition }
  }
  return null
}

const identityColumns = [
  'tyrebrandid',
  'tyresizeid',
  'tyrepatternid',
  'LoadSpeedIndex',
  'SpeedRating',
  'isremould',
] as const
const inspectionTypes: (number | null)[] = [WorkItemType.FullInspection, WorkItemType.QuickInspection]

/**
 * Gives what else changes in existing work. An inspection is now completed. If the tyre is another one, it is no longer
 * the product that was stored.
 */
const besides = (before: WorkItem, after: Partial<WorkItem>): Partial<WorkItem> => ({
  ...(inspectionTypes.includes(before.workitemtypeid) && { completeddate: 1 }),
  ...(identityColumns.some(column => before[column] !== after[column]) && { otc_ref: 'null', isObsolete: 'null' }),
})

export const SaveDetails = ({ rows, photos, rules }: TyreReport, on?: Queries) =>
  transaction(async tx => {
    await saveInspectionPhotos(currentJob().id, photos, 'Tyre Report', tx)
    const isShown = (field: keyof TyreReportRow) => !isField(field) || stateOf(field, rules).isShown
    await ProcessQuickInspections(currentJob().id, rows, cells, tx, { isShown, besides })
  }, on)
