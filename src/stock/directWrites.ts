import { device } from '@/device/stores'
import { alert } from '@/device/prompts'
import { logInfo, Reported } from '@/database/log'
import { CallFailed, mostSilences } from '@/server/failures'
import { stockFailureText } from '@/server/stock'
import { sendAgainOnConflict } from '@/server/stockWrites'
import type { Fields } from '@/server/transport'

/** One item that the warehouse hears of at once. */
export interface DirectWrite {
  /** Where the log finds it. */
  location: string
  send: (fields: Fields) => Promise<unknown>
  fields: Fields
  /** What changes on the device. */
  follows: (answer: never) => Promise<unknown>
  /** The log has the answer too. */
  logsAnswer?: true
}

/** Who moves the item, from or to which depot, and with which van. */
export const moverFields = (DepotId: string) => ({
  EmployeeCode: device.get('employeeRef'),
  DepotId,
  VehicleId: device.get('currentWmsVehicleId'),
})

async function sendOne(file: string, { location, send, fields, follows, logsAnswer }: DirectWrite) {
  const answer = await sendAgainOnConflict(() => send(fields))
  const after = Number(device.get('wmsCurrentTransactionCount'))
  void logInfo({
    file,
    location,
    isApiCall: true,
    description: 'Transaction Count Increment',
    details: [
      `Before: ${after - 1} After: ${after}`,
      JSON.stringify({ ...fields, TransactionCount: after - 1 }),
      ...(logsAnswer ? [JSON.stringify(answer)] : []),
    ].join(' | '),
  })
  // The next reload of the van's stock brings what could not be written here.
  await follows(answer as never).catch((error: unknown) => {
    if (!(error instanceof Reported)) throw error
  })
}

/**
 * Sends one after the other, and tells the fitter of each refusal. It goes on with the next one, unless the first refusal is to end it;
 * a warehouse that stays silent ends it too. Gives what was taken.
 */
export async function sendEach(
  file: string,
  writes: readonly DirectWrite[],
  { stopsAtRefusal = false } = {},
): Promise<DirectWrite[]> {
  const taken: DirectWrite[] = []
  let silences = 0
  for (const write of writes) {
    try {
      await sendOne(file, write)
      taken.push(write)
      silences = 0
    } catch (error) {
      if (!(error instanceof CallFailed)) throw error
      await alert(stockFailureText(error))
      silences = error.unanswered ? silences + 1 : 0
      if (stopsAtRefusal || silences === mostSilences) break
    }
  }
  return taken
}
