export type NetworkType = 'undetermined' | 'ethernet' | 'wifi' | 'cellular' | '2g' | '3g' | '4g' | 'none'

/** Not every browser has it. */
interface Connection {
  type?: string
  effectiveType?: string
}

export function networkType(): NetworkType {
  if (!navigator.onLine) return 'none'
  const { type, effectiveType }: Connection = (navigator as { connection?: Connection }).connection ?? {}
  switch (type) {
    case 'none':
    case 'ethernet':
    case 'wifi':
      return type
    case 'cellular':
      if (effectiveType === 'slow-2g') return '2g'
      return effectiveType === '2g' || effectiveType === '3g' || effectiveType === '4g' ? effectiveType : 'cellular'
    default:
      return 'undetermined'
  }
}

/** Whether the network is worth trying; the server is not asked. */
export function CheckNetworkConnection(): boolean {
  const type = networkType()
  return type !== 'none' && type !== '2g'
}
