import { device } from '@/device/stores'
import { logInfo, Reported } from '@/database/log'
import { progress } from '@/database/progress'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import { CallFailed } from '@/server/failures'
import { GetAllItemsByContainer, GetVehicleTransactionCount, LiveStockLogin, stockFailureText } from '@/server/stock'
import { storedTransactionCount } from '@/stock/transactions'
import { UpdateCache_VehicleStock } from '@/stock/vanStock'
import { ended, type Visit } from './visit'

/** Tells a failed call in the server's own words. */
const telling = (tell: (text: string) => unknown) => async (error: unknown) => {
  if (!(error instanceof CallFailed)) throw error
  await tell(stockFailureText(error))
  throw ended(error)
}

/** A van that the person names. Its registration is held once its stock is here. */
async function logInNamedVan(visit: Visit) {
  const registration = await visit.askForVan()
  await LiveStockLogin(registration).catch(telling(text => visit.warn(`Error: ${text}`)))
  // The stock of a van that is held stays: what was taken from it for jobs may not have been uploaded yet.
  if (registration === device.get('currentVehicleReg')) return
  device.remove('currentVehicleReg')
  progress.value = 'Caching Vehicle Stock...'
  await GetAllItemsByContainer(device.get('currentVehicleContainer')!).then(UpdateCache_VehicleStock).catch(telling(visit.alert))
  device.set('currentVehicleReg', registration)
}

async function logInHeldVan(registration: string, visit: Visit) {
  try {
    await LiveStockLogin(registration)
  } catch (error) {
    // One that was refused is asked for the next time; a warehouse that did not answer has refused nothing.
    if (error instanceof CallFailed && !error.unanswered) visit.registration = null
    await telling(visit.alert)(error)
  }
}

export async function CheckLiveStockEnabled(settings: CompanySettings, visit: Visit) {
  if (!usesLiveStock(settings)) return
  await (visit.registration === null ? logInNamedVan(visit) : logInHeldVan(visit.registration, visit))
}

/** Takes over the warehouse's counter for the van. After the question about new data no more is said of a failure. */
export async function SetTransactionCount(settings: CompanySettings, visit: Visit, wasAsked: boolean) {
  if (!usesLiveStock(settings)) return
  try {
    const count = await GetVehicleTransactionCount()
    await logInfo({
      file: 'index',
      location: wasAsked ? 'SetTransactionCount' : 'SignIn',
      description: 'Setting Transaction Count',
      details: `Before (src=Tablet): ${storedTransactionCount() ?? NaN} After (src=Ostiv): ${count} |`,
    })
    device.set('wmsCurrentTransactionCount', String(count))
  } catch (error) {
    if (!(error instanceof CallFailed)) throw error
    await visit.alert(`Error Getting Vehicle Transaction Count. ${stockFailureText(error)}`)
    throw new Reported('The transaction count could not be read', wasAsked, error)
  }
}
