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

/** What is found at one wheel. Readings are as typed; the tyre is as stored. */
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
  /** An empty text is that of a product without one. */
  loadIndex: string | null
  speedRating: string | null
  isNew: string | null
  isRemould: string | null
  plyRating: string
  dotCode: string
}

/** An empty text is a value, too. */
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

/** Without the rules of the vehicle type, the conditions or the photos it goes on. */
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

type Part = Pick<TyreReport, 'rules' | 'conditions' | 'photos' | 'settings'>

/** The server has 0 or -1 for none; there are patterns of these numbers. */
const hasNone = (id: number | null) => id === null || id <= 0

/** Whether a wheel lacks the value. */
const empty: Record<Field, (row: TyreReportRow, report: Part) => boolean> = {
  treadDepthInner: row => row.treadDepthInner === '',
  treadDepthMiddle: row => row.treadDepthMiddle === '',
  treadDepthOuter: row => row.treadDepthOuter === '',
  pressure: row => row.pressure === '',
  pressureAfter: row => row.pressureAfter === '',
  isRegrooved: () => false,
  TyreServiceable: row => row.TyreServiceable === null,
  tyreCondition: (row, { conditions }) =>
    conditions.length > 0 && !conditions.some(({ value }) => value === row.tyreCondition),
  brand: row => hasNone(row.brandId),
  size: row => hasNone(row.sizeId),
  pattern: row => row.patternId === null,
  loadindex: row => row.loadIndex === null,
  speedrating: row => row.speedRating === null,
  neworremould: row => row.isNew !== 'true' && row.isRemould !== 'true',
  plyrating: row => row.plyRating === '',
  dotcode: row => row.dotCode === '',
}

const mandatory = 'Mandatory fields must be provided and all tread depths must be entered per position.'

/** What a save asks for, in this order: the first that a wheel lacks ends it. */
export const checks = {
  fields: {
    told: mandatory,
    fields: ['treadDepthInner', 'treadDepthMiddle', 'treadDepthOuter', 'pressure', 'pressureAfter', 'tyreCondition'],
  },
  serviceable: {
    told: 'Please select either yes or no for the Is Tyre Servicable field.',
    fields: ['TyreServiceable'],
  },
  photos: { told: 'Photos must be taken.', fields: [] },
  identity: {
    told: mandatory,
    fields: ['brand', 'size', 'pattern', 'loadindex', 'speedrating', 'neworremould', 'plyrating', 'dotcode'],
  },
} as const satisfies Record<string, { told: string; fields: readonly Field[] }>

export type Check = keyof typeof checks

export const lacks = (row: TyreReportRow, field: Field, report: Part) =>
  stateOf(field, report.rules).isNeeded && empty[field](row, report)

const needsPhotos = ({ settings }: Part) =>
  settings.AdditionalPhotosEnabled === true && settings.AdditionalPhotosMandatory === true

export const fails = (row: TyreReportRow, check: Check, report: Part): boolean =>
  check === 'photos'
    ? needsPhotos(report) && !report.photos.some(({ position }) => position === row.wheelPosition)
    : checks[check].fields.some(field => lacks(row, field, report))

/** Something is known of the tyre, and nothing that must be is missing. */
export const isIdentified = (row: TyreReportRow, report: Part) =>
  !fails(row, 'identity', report) && (['brand', 'size', 'dotcode'] as const).some(field => !empty[field](row, report))

export function refusalOf(report: TyreReport): { check: Check; wheel: string } | null {
  for (const check of Object.keys(checks) as Check[]) {
    const row = report.rows.find(row => fails(row, check, report))
    if (row) return { check, wheel: row.wheelPosition }
  }
  return null
}

const identity = ['tyrebrandid', 'tyresizeid', 'tyrepatternid', 'LoadSpeedIndex', 'SpeedRating', 'isremould'] as const
const inspections: (number | null)[] = [WorkItemType.FullInspection, WorkItemType.QuickInspection]

/** An inspection is done now. Another tyre is no longer the product that was fitted. */
const besides = (before: WorkItem, after: Partial<WorkItem>): Partial<WorkItem> => ({
  ...(inspections.includes(before.workitemtypeid) && { completeddate: 1 }),
  ...(identity.some(column => before[column] !== after[column]) && { otc_ref: 'null', isObsolete: 'null' }),
})

export const SaveDetails = ({ rows, photos, rules }: TyreReport, on?: Queries) =>
  transaction(async tx => {
    await saveInspectionPhotos(currentJob().id, photos, 'Tyre Report', tx)
    const isShown = (field: keyof TyreReportRow) => !isField(field) || stateOf(field, rules).isShown
    await ProcessQuickInspections(currentJob().id, rows, cells, tx, { isShown, besides })
  }, on)
