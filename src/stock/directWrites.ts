import { device } from '@/device/stores'
import { alert } from '@/device/prompts'
import { logInfo, Reported } from '@/database/log'
import { CallFailed, mostSilences } from '@/server/failures'
import { stockFailureText } from '@/server/stock'
import { sendAgainOnConflict } from '@/server/stockWrites'
import type { Fields } from '@/server/transport'

/** A movement of one item that the warehouse hears of at once, and not through the upload. */
export interface DirectWrite {
  /** The name that the log has for it. */
  location: string
  send: (fields: Fields) => Promise<unknown>
  fields: Fields
  /** Writes to the device what the warehouse has accepted. */
  follows: (answer: never) => Promise<unknown>
  /** The log entry holds the warehouse's answer too. */
  logsAnswer?: true
}

export const moverFields = (DepotId: string) => ({
  EmployeeCode: device.get('employeeRef'),
  DepotId,
  VehicleId: device.get('currentWmsVehicleId'),
})

async function sendOne(file: string, { location, send, fields, follows, logsAnswer }: DirectWrite) {
  const answer = await sendAgainOnConflict(() => send(fields))
  const countAfter = Number(device.get('wmsCurrentTransactionCount'))
  const countBefore = countAfter - 1
  void logInfo({
    file,
    location,
    isApiCall: true,
    description: 'Transaction Count Increment',
    details: [
      `Before: ${countBefore} After: ${countAfter}`,
      JSON.stringify({ ...fields, TransactionCount: countBefore }),
      ...(logsAnswer ? [JSON.stringify(answer)] : []),
    ].join(' | '),
  })
  // The warehouse has the movement, so a failure here must not look like a refusal. The next reload of the van brings
  // what could not be written.
  await follows(answer as never).catch((error: unknown) => {
    if (!(error instanceof Reported)) throw error
  })
}

/**
 * Sends the movements one after the other, shows the fitter each refusal, and gives those that the warehouse accepted.
 * It ends early where the warehouse stays silent, since each further call would keep the fitter waiting.
 */
export async function sendEach(
  file: string,
  writes: readonly DirectWrite[],
  { stopsAtRefusal = false } = {},
): Promise<DirectWrite[]> {
  const accepted: DirectWrite[] = []
  let silences = 0
  for (const write of writes) {
    try {
      await sendOne(file, write)
      accepted.push(write)
      silences = 0
    } catch (error) {
      if (!(error instanceof CallFailed)) throw error
      await alert(stockFailureText(error))
      silences = error.isUnanswered ? silences + 1 : 0
      if (stopsAtRefusal || silences === mostSilences) break
    }
  }
  return accepted
}
