import { message, alertFailure } from '@/database/log'
import { scanCode } from '@/device/scanner'

/** What was scanned, empty when the fitter cancels. He is told where the scanner fails. */
export const ScanBarcode = () =>
  scanCode().catch((error: unknown) => {
    throw alertFailure(`Scanning failed: ${message(error)}`, error)
  })
