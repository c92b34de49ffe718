/** Of the grid of an inspection. On a phone only readings stand in the line of a wheel, the others below it. */
export interface GridColumn<Row> {
  field: keyof Row & string
  /** Its control is `input_` or `checkbox_`, this and the wheel position. */
  name: string
  label: string
  kind: 'reading' | 'tick' | 'words'
  /** Of a reading. */
  decimals?: number
  /** Beside the others. */
  width: number
  /** What a refused wheel lacks. */
  needed?: boolean
}
