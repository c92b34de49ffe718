/** Down the left side from the front, then up the right side from the back. The middle wheel of an odd axle is on the right. */
export function CalculateWheelPositions(axles: readonly { numWheels: number }[]): string[] {
  const letter = (axle: number) => String.fromCharCode(65 + axle)
  const left = axles.flatMap(({ numWheels }, axle) =>
    Array.from({ length: Math.floor(numWheels / 2) }, (_, wheel) => `${letter(axle)}${wheel + 1}`))
  const right = axles.map(({ numWheels }, axle) =>
    Array.from({ length: Math.ceil(numWheels / 2) }, (_, wheel) => `${letter(axle)}${numWheels - wheel}`))
  return [...left, ...right.reverse().flat()]
}
