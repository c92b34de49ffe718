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

/** What the van holds belongs to its login: without it the next sign-in begins with the van again. */
async function CacheVehicleStock(visit: Visit) {
  progress.value = 'Caching Vehicle Stock...'
  try {
    await UpdateCache_VehicleStock(await GetAllItemsByContainer(device.get('currentVehicleContainer')!))
  } catch (error) {
    device.remove('currentVehicleReg')
    await telling(visit.alert)(error)
  }
}

/** Logs the van into the warehouse: the one that the device holds, or one that the person names. */
export async function CheckLiveStockEnabled(settings: CompanySettings, visit: Visit) {
  if (!usesLiveStock(settings)) return
  if (visit.registration === null) {
    await LiveStockLogin(await visit.askForVan()).catch(telling(text => visit.warn(`Error: ${text}`)))
    await CacheVehicleStock(visit)
    return
  }
  try {
    await LiveStockLogin(visit.registration)
  } catch (error) {
    // One that was refused is asked for the next time; a warehouse that did not answer has refused nothing.
    if (error instanceof CallFailed && error.status) visit.registration = null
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
