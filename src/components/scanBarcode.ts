import { message, alertFailure } from '@/database/log'
import { scanCode } from '@/device/scanner'

/** Gives the scanned text, which is empty when the fitter cancels. He is told if the scanner fails. */
export const ScanBarcode = () =>
  scanCode().catch((error: unknown) => {
    throw alertFailure(`Scanning failed: ${message(error)}`, error)
  })
