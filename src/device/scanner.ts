import { ask } from './prompts'

/** Gives the text of a bar or QR code, or an empty text when the person cancels. */
export const scanCode = () => ask('scan', {})

type Reader = (picture: ImageBitmapSource) => Promise<string | null>

async function loadReader(): Promise<Reader> {
  const [{ BarcodeDetector, prepareZXingModule }, { default: wasm }] = await Promise.all([
    import('barcode-detector/ponyfill'),
    import('zxing-wasm/reader/zxing_reader.wasm?url'),
  ])
  await prepareZXingModule({ overrides: { locateFile: () => wasm }, fireImmediately: true })
  const detector = new BarcodeDetector()
  return async picture => (await detector.detect(picture))[0]?.rawValue ?? null
}

let reader: Promise<Reader> | null = null

/** Gives the function that reads a code from a picture. It is large, so it is loaded with the first scan. */
export function codeReader(): Promise<Reader> {
  reader ??= loadReader().catch((error: unknown) => {
    reader = null
    throw error
  })
  return reader
}
