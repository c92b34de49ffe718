import { toRef } from 'vue'
import type { Choice } from '@/database/query'

/** As a draft keeps the rows: each field by itself, as an axle or other work at the wheel can have come meanwhile. */
export const draftOf = <Row extends { wheelPosition: string }>(rows: readonly Row[]) =>
  Object.fromEntries(
    rows.flatMap(row =>
      Object.keys(row).map(field => [`${row.wheelPosition} ${field}`, toRef(row, field as keyof Row)]),
    ),
  )

/** Of the grid of an inspection. On a phone only readings stand in the line of a wheel, the others below it. */
export interface GridColumn<Row> {
  /** A sign shows none of its own: the slot with its name does. */
  field: keyof Row & string
  /**
   * Its control is `input_`, `checkbox_` or `select_`, this and the wheel position; an answer's buttons begin with it.
   */
  name: string
  label: string
  kind: 'reading' | 'tick' | 'words' | 'answer' | 'choice' | 'sign'
  /** Of a reading. */
  decimals?: number
  /** Of a choice. */
  options?: readonly Choice[]
  placeholder?: string
  /** Beside the others. */
  width: number
  /** Must be given, as its name says. */
  required?: boolean
  /** It has no room in the line of a tablet either. */
  below?: boolean
}
