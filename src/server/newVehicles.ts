/*
 * Sends a vehicle that the fitter has entered to the server and gives back the id it gets there.
 * SendNewVehicleDetails awaits the connection check first, because the quality and time it yields
 * belong in the first log entry. It then awaits createVehicle, whose text answer goes through
 * idOf, and logs the resulting number. A failed call is logged by the endpoint's own failed
 * handler, through the same logCreation.
 */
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

const logCreation = (description: string, details: string) =>
  logInfo({
    file: 'backgroundupload',
    location: 'SendNewVehicleDetails',
    isApiCall: true,
    description,
    details: `Time Stamp = ${localDateTimeText()}| ${details}`,
  })

const currentPageText = () => `Current page: ${session.get('currentPage')}`

/** Gives 0 where the answer names no vehicle. */
function idOf(answer: string): number {
  // The answer is read as text, so a quoted number still has its quotes: '"57"' becomes 57. Text
  // that is not a number gives NaN, which fails the comparison below and so becomes 0, as do an
  // empty answer and a negative one.
  const id = Math.trunc(Number(answer.replaceAll('"', '')))
  return id > 0 ? id : 0
}

const createVehicle = endpoint<number, [vehicle: NewVehicle]>(
  '/TabletAPI/CreateVehicle',
  ['newjob', 'SendNewVehicleDetails'],
  {
    answer: 'text',
    // A null text field goes through decodeText as an empty string, while a null fleetId is handed
    // on as null.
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
      return logCreation(
        `Vehicle Creation Failed. ${currentPageText()}`,
        `Call Data returned : ${response}| textStatus = ${kind}| Error = ${statusText}`,
      )
    },
  },
)

/** Has the server create the vehicle and gives its id there, or 0 where the server names none. */
export async function SendNewVehicleDetails(vehicle: NewVehicle): Promise<number> {
  const { quality, time } = await CheckConnectionToServer()
  const { vrm, fleetId, fleetNumber, isTrailer, make } = vehicle
  await logCreation(
    `Creating new vehicle. ${currentPageText()}| Connection Quality: ${quality}| Ping: ${time}`,
    `Details = VRM : ${vrm}| FleetId : ${fleetId}| FleetNumber : ${fleetNumber}| isTrailer : ${isTrailer}| Make : ${make}| AWAITING CALLBACK`,
  )
  const id = await createVehicle(vehicle)
  await logCreation(`New Vehicle Successfully created. ${currentPageText()}`, `Call Data returned : ${id}`)
  return id
}
