import { device } from '@/device/stores'
import { CreateLogEntry, Reported } from '@/database/log'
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

async function CacheVehicleStock(visit: Visit) {
  progress.value = 'Caching Vehicle Stock...'
  await GetAllItemsByContainer(device.get('currentVehicleContainer')!).then(UpdateCache_VehicleStock).catch(telling(visit.alert))
}

/**
 * Logs the van into the warehouse: the one that the device holds, or one that the person names. A registration that is held says
 * that the van's stock is here. It is not fetched again: what is allocated to jobs may not have been uploaded yet.
 */
export async function CheckLiveStockEnabled(settings: CompanySettings, visit: Visit) {
  if (!usesLiveStock(settings)) return
  if (visit.registration === null) {
    const registration = await visit.askForVan()
    await LiveStockLogin(registration).catch(telling(text => visit.warn(`Error: ${text}`)))
    if (registration === device.get('currentVehicleReg')) return
    device.remove('currentVehicleReg')
    await CacheVehicleStock(visit)
    device.set('currentVehicleReg', registration)
    return
  }
  try {
    await LiveStockLogin(visit.registration)
  } catch (error) {
    // One that was refused is asked for the next time; a warehouse that did not answer has refused nothing.
    if (error instanceof CallFailed && !error.unanswered) visit.registration = null
    await telling(visit.alert)(error)
  }
}

/** Takes over the warehouse's counter for the van. After the question about new data no more is said of a failure. */
export async function SetTransactionCount(settings: CompanySettings, visit: Visit, wasAsked: boolean) {
  if (!usesLiveStock(settings)) return
  try {
    const count = await GetVehicleTransactionCount()
    await CreateLogEntry({
      file: 'index',
      location: wasAsked ? 'SetTransactionCount' : 'SignIn',
      description: 'Setting Transaction Count',
      details: `Before (src=Tablet): ${storedTransactionCount() ?? NaN} After (src=Ostiv): ${count} |`,
      code: 0,
      isError: false,
    })
    device.set('wmsCurrentTransactionCount', String(count))
  } catch (error) {
    if (!(error instanceof CallFailed)) throw error
    await visit.alert(`Error Getting Vehicle Transaction Count. ${stockFailureText(error)}`)
    throw new Reported('The transaction count could not be read', wasAsked, error)
  }
}
