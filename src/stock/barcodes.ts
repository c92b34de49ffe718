/** The registration on a van's label; null for any other text. */
export const TranslateVehicleBarcode = (text: string): string | null =>
  text.length > 4 && text.startsWith('VEH:') ? text.slice(4) : null
