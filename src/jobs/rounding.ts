/**
 * Rounds a typed number half up, by its digits, so that no error of binary fractions gets in. Null for anything but a
 * plain number. With a cap it never rounds up to a number with more whole digits.
 */
export function roundStringNumber(
  typed: string,
  decimalPlaces: number,
  wholeNumbers: number,
  capped = false,
): string | null {
  const text = typed.trim().replace(',', '.')
  if (!/^[\d.]*$/.test(text)) return null
  const [whole = '', fraction] = text.split('.')
  const zeros = '0'.repeat(decimalPlaces)
  const highest = `${'9'.repeat(wholeNumbers)}.${'9'.repeat(decimalPlaces)}`
  if (whole.length > wholeNumbers) return highest
  if (fraction === undefined) return `${whole || '0'}.${zeros}`

  const kept = fraction.slice(0, decimalPlaces)
  if (fraction.charAt(decimalPlaces) < '5') return withoutZeros(`${whole}.${kept}`)
  if (/^9*$/.test(kept)) {
    const next = String(Number(whole) + 1)
    return capped && next.length > wholeNumbers ? highest : `${next}.${zeros}`
  }
  return withoutZeros(`${whole}.${String(Number(kept) + 1).padStart(decimalPlaces, '0')}`)
}

const withoutZeros = (text: string) => text.replace(/\.?0*$/, '')
