import { localDateTimeText } from '@/device/clock'
import { logFailure } from '@/database/log'

/** Each type with the letters that it is written with, and letters that rule it out. The first match counts. */
const types = [
  ['axle_steer', 'S', 'DLT'],
  ['axle_drive', 'D', 'S'],
  ['axle_free_rolling', 'F', ''],
  ['axle_steer_drive', 'SD', 'LT'],
  ['axle_trailer', 'T', 'SDL'],
  ['axle_trailer_lift', 'TL', 'SD'],
  ['axle_trailer_steer', 'TS', 'DL'],
  ['axle_steer_lift', 'SL', 'DT'],
  ['axle_spare', 'X', ''],
] as const

export type AxleType = (typeof types)[number][0]

/** An axle as it is stored and drawn. Order 0 is the front axle. */
export interface VehicleAxle {
  axleOrder: number
  /** Stored axles can lack it. */
  axleType?: AxleType
  numWheels: number
}

/** An axle as the text of a vehicle describes it. The text can lack its type or number of tyres. */
export interface ParsedAxle {
  axleOrder: number
  axleType?: AxleType
  numTyres?: number
  vehicleId?: number
}

interface Configured {
  OsvAxleConfig?: string | null
  osvaxleconfig?: string | null
  VehicleId?: number
}

function typeOf(letters: string): AxleType | undefined {
  const has = (letter: string) => letters.includes(letter) || (letter === 'F' && letters.includes('U'))
  return types.find(([, needed, barred]) => [...needed].every(has) && ![...barred].some(has))?.[0]
}

function axleOf(token: string, axleOrder: number, vehicleId?: number): ParsedAxle {
  const count = parseInt(token[0]!, 10)
  return {
    axleOrder,
    axleType: typeOf(token.slice(1).toUpperCase()),
    numTyres: Number.isNaN(count) ? undefined : count,
    vehicleId,
  }
}

/** Reads the axles from the vehicle's text. Null where it has none. */
export function ConvertAxleConfigString(vehicle: Configured): ParsedAxle[] | null {
  const text = vehicle.OsvAxleConfig || vehicle.osvaxleconfig
  if (!text || text === 'NULL') return null
  try {
    return text
      .split(';')
      .filter(Boolean)
      .map((token, order) => axleOf(token, order, vehicle.VehicleId))
  } catch (error) {
    throw logFailure(error, {
      location: 'ConvertAxleConfigString',
      description: 'Error occured while attempting to convert axle config string to axle config array.',
      code: 0,
      details: fault => {
        const { message, stack } = fault as Error
        return `Time Stamp = ${localDateTimeText()}|   Details: ${message}|    Stack Trace: ${stack}`
      },
    })
  }
}

/** Gives the axles in the form in which they are drawn, or an empty list. */
export const axlesOf = (osvaxleconfig: string | null): VehicleAxle[] =>
  (ConvertAxleConfigString({ osvaxleconfig }) ?? []).map(({ axleOrder, axleType, numTyres = 0 }) => ({
    axleOrder,
    axleType,
    numWheels: numTyres,
  }))

interface Written {
  numWheels: number
  axleType?: string | null
  /** Queued axles have the type here. */
  type?: string | null
}

export const RevertAxleConfigString = (axles: readonly Written[]): string =>
  axles
    .map(({ numWheels, axleType, type }) => {
      const letters = types.find(([name]) => name === (axleType ?? type))?.[1] ?? ''
      return `${numWheels}${letters};`
    })
    .join('')
