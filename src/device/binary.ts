/** Four bits for each digit. */
export const Convert_HexToBinary = (hex: string) =>
  [...hex].map(digit => parseInt(digit, 16).toString(2).padStart(4, '0')).join('')
