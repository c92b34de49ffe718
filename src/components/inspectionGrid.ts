import { toRef } from 'vue'
import type { Choice } from '@/database/query'

/**
 * Gives the rows in the form in which a draft keeps them, each field of each wheel by itself. The draft then still fits
 * after an axle or other work at a wheel was added.
 */
export const draftOf = <Row extends { wheelPosition: string }>(rows: readonly Row[]) =>
  Object.fromEntries(
    rows.flatMap(row =>
      Object.keys(row).map(field => [`${row.wheelPosition} ${field}`, toRef(row, field as keyof Row)]),
    ),
  )

/** A column of an `InspectionGrid`. On a phone only readings stand in the line of a wheel, and the others below it. */
export interface GridColumn<Row> {
  /** The field that the column shows. For the kind "sign", the slot with the column's name shows it. */
  field: keyof Row & string
  /**
   * Part of the controls' ids, between `input_`, `checkbox_` or `select_` and the wheel position. The ids of an
   * answer's buttons begin with it.
   */
  name: string
  label: string
  kind: 'reading' | 'tick' | 'words' | 'answer' | 'choice' | 'sign'
  /** The decimals of a reading. */
  decimals?: number
  /** What a choice offers. */
  options?: readonly Choice[]
  placeholder?: string
  /** The width in relation to the other columns. */
  width: number
  /** Must be given. The heading has a sign that says so. */
  required?: boolean
  /** Stands below the line on a tablet too. */
  below?: boolean
}
