import { localDateTimeText } from '@/device/clock'
import { session } from '@/device/stores'
import { logInfo } from '@/database/log'
import { decodeText } from '@/database/text'
import { CheckConnectionToServer } from './connection'
import { endpoint } from './endpoint'

/** A vehicle that the fitter has entered. */
export interface NewVehicle {
  vrm: string | null
  fleetId: number | null
  fleetNumber: string | null
  isTrailer: boolean
  make: string | null
}

const tell = (description: string, details: string) =>
  logInfo({
    file: 'backgroundupload',
    location: 'SendNewVehicleDetails',
    isApiCall: true,
    description,
    details: `Time Stamp = ${localDateTimeText()}| ${details}`,
  })

const page = () => `Current page: ${session.get('currentPage')}`

/** Gives 0 where the answer names no vehicle. */
function idOf(answer: string): number {
  const id = Math.trunc(Number(answer.replaceAll('"', '')))
  return id > 0 ? id : 0
}

const create = endpoint<number, [vehicle: NewVehicle]>(
  '/TabletAPI/CreateVehicle',
  ['newjob', 'SendNewVehicleDetails'],
  {
    answer: 'text',
    fields: ({ vrm, fleetId, fleetNumber, isTrailer, make }) => ({
      vrm: decodeText(vrm ?? ''),
      fleetId,
      fleetNumber: decodeText(fleetNumber ?? ''),
      isTrailer,
      make: decodeText(make ?? ''),
    }),
    take: idOf,
    failed: ({ request: { kind, status, statusText, responseText } }) => {
      const response = JSON.stringify({ status, statusText, responseText })
      return tell(
        `Vehicle Creation Failed. ${page()}`,
        `Call Data returned : ${response}| textStatus = ${kind}| Error = ${statusText}`,
      )
    },
  },
)

/** Has the server create the vehicle and gives its id there, or 0 where the server names none. */
export async function SendNewVehicleDetails(vehicle: NewVehicle): Promise<number> {
  const { quality, time } = await CheckConnectionToServer()
  const { vrm, fleetId, fleetNumber, isTrailer, make } = vehicle
  await tell(
    `Creating new vehicle. ${page()}| Connection Quality: ${quality}| Ping: ${time}`,
    `Details = VRM : ${vrm}| FleetId : ${fleetId}| FleetNumber : ${fleetNumber}| isTrailer : ${isTrailer}| Make : ${make}| AWAITING CALLBACK`,
  )
  const id = await create(vehicle)
  await tell(`New Vehicle Successfully created. ${page()}`, `Call Data returned : ${id}`)
  return id
}
