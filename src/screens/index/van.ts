import { device } from '@/device/stores'
import { logInfo, Reported } from '@/database/log'
import { progress } from '@/database/progress'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import { CallFailed } from '@/server/failures'
import { GetAllItemsByContainer, GetVehicleTransactionCount, LiveStockLogin, stockFailureText } from '@/server/stock'
import { storedTransactionCount } from '@/stock/transactions'
import { UpdateCache_VehicleStock } from '@/stock/vanStock'
import { signInEnded, type SignInScreen } from './signInScreen'

/** Ends the sign-in because a call failed. `tell` shows the fitter the server's own words. */
async function endSignIn(error: unknown, tell: (text: string) => unknown): Promise<never> {
  if (!(error instanceof CallFailed)) throw error
  await tell(stockFailureText(error))
  throw signInEnded(error)
}

/** Logs in the van that the fitter names. The device keeps its registration only once it has its stock. */
async function logInNamedVan(screen: SignInScreen) {
  const registration = await screen.askForVan()
  await LiveStockLogin(registration).catch(error => endSignIn(error, text => screen.warn(`Error: ${text}`)))
  // If the device has this van already, its stock stays: what was taken from it for jobs may not be uploaded yet.
  if (registration === device.get('currentVehicleReg')) return
  device.remove('currentVehicleReg')
  progress.value = 'Caching Vehicle Stock...'
  await GetAllItemsByContainer(device.get('currentVehicleContainer')!)
    .then(UpdateCache_VehicleStock)
    .catch(error => endSignIn(error, screen.alert))
  device.set('currentVehicleReg', registration)
}

async function logInKnownVan(registration: string, screen: SignInScreen) {
  try {
    await LiveStockLogin(registration)
  } catch (error) {
    // After a refusal the next attempt asks for the van. A warehouse that did not answer has refused nothing.
    if (error instanceof CallFailed && !error.isUnanswered) screen.registration = null
    await endSignIn(error, screen.alert)
  }
}

export async function CheckLiveStockEnabled(settings: CompanySettings, screen: SignInScreen) {
  if (!usesLiveStock(settings)) return
  await (screen.registration === null ? logInNamedVan(screen) : logInKnownVan(screen.registration, screen))
}

/**
 * Takes over the warehouse's counter for the van. If that fails, the fitter reads why. The general message of a failed
 * sign-in follows only where he was not asked about new data.
 */
export async function SetTransactionCount(settings: CompanySettings, screen: SignInScreen, wasAskedAboutData: boolean) {
  if (!usesLiveStock(settings)) return
  try {
    const count = await GetVehicleTransactionCount()
    await logInfo({
      file: 'index',
      location: wasAskedAboutData ? 'SetTransactionCount' : 'SignIn',
      description: 'Setting Transaction Count',
      details: `Before (src=Tablet): ${storedTransactionCount() ?? NaN} After (src=Ostiv): ${count} |`,
    })
    device.set('wmsCurrentTransactionCount', String(count))
  } catch (error) {
    if (!(error instanceof CallFailed)) throw error
    await screen.alert(`Error Getting Vehicle Transaction Count. ${stockFailureText(error)}`)
    throw new Reported('The transaction count could not be read', wasAskedAboutData, error)
  }
}
