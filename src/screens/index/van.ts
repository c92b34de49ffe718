import { device } from '@/device/stores'
import { logInfo, Reported } from '@/database/log'
import { progress } from '@/database/progress'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import { CallFailed } from '@/server/failures'
import { GetAllItemsByContainer, GetVehicleTransactionCount, LiveStockLogin, stockFailureText } from '@/server/stock'
import { storedTransactionCount } from '@/stock/transactions'
import { UpdateCache_VehicleStock } from '@/stock/vanStock'
import { ended, type SignInScreen } from './signInScreen'

/** Tells a failed call in the server's own words. */
const telling = (tell: (text: string) => unknown) => async (error: unknown) => {
  if (!(error instanceof CallFailed)) throw error
  await tell(stockFailureText(error))
  throw ended(error)
}

/** A van that the person names. Its registration is held once its stock is here. */
async function logInNamedVan(screen: SignInScreen) {
  const registration = await screen.askForVan()
  await LiveStockLogin(registration).catch(telling(text => screen.warn(`Error: ${text}`)))
  // The stock of a van that is held stays: what was taken from it for jobs may not have been uploaded yet.
  if (registration === device.get('currentVehicleReg')) return
  device.remove('currentVehicleReg')
  progress.value = 'Caching Vehicle Stock...'
  await GetAllItemsByContainer(device.get('currentVehicleContainer')!)
    .then(UpdateCache_VehicleStock)
    .catch(telling(screen.alert))
  device.set('currentVehicleReg', registration)
}

async function logInHeldVan(registration: string, screen: SignInScreen) {
  try {
    await LiveStockLogin(registration)
  } catch (error) {
    // One that was refused is asked for the next time; a warehouse that did not answer has refused nothing.
    if (error instanceof CallFailed && !error.unanswered) screen.registration = null
    await telling(screen.alert)(error)
  }
}

export async function CheckLiveStockEnabled(settings: CompanySettings, screen: SignInScreen) {
  if (!usesLiveStock(settings)) return
  await (screen.registration === null ? logInNamedVan(screen) : logInHeldVan(screen.registration, screen))
}

/** Takes over the warehouse's counter for the van. After the question about new data no more is said of a failure. */
export async function SetTransactionCount(settings: CompanySettings, screen: SignInScreen, wasAsked: boolean) {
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
    await screen.alert(`Error Getting Vehicle Transaction Count. ${stockFailureText(error)}`)
    throw new Reported('The transaction count could not be read', wasAsked, error)
  }
}
