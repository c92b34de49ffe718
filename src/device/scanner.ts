import { ask } from './prompts'

/** The text of a bar or QR code, empty when the person cancels. */
export const scanCode = () => ask('scan', {})

/** Gives the function that reads a code from a picture. Its parts are loaded with the first scan. */
export async function codeReader(): Promise<(picture: ImageBitmapSource) => Promise<string | null>> {
  const [{ BarcodeDetector, prepareZXingModule }, { default: wasm }] = await Promise.all([
    import('barcode-detector/ponyfill'),
    import('zxing-wasm/reader/zxing_reader.wasm?url'),
  ])
  prepareZXingModule({ overrides: { locateFile: () => wasm } })
  const detector = new BarcodeDetector()
  return async picture => (await detector.detect(picture))[0]?.rawValue ?? null
}
