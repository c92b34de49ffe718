/** Before the screen is left for good. */
export interface ExitQuestion {
  /** The dialog is `modal_areyousure_` and this; its buttons are named after it too. */
  name: 'pause' | 'complete' | 'cancel' | 'stocknotallocated'
  text: string
  icon?: string
  /** Yes deletes. */
  deletes?: boolean
}
