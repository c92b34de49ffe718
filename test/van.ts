import { expect } from 'vitest'
import { device } from '@/device/stores'
import { SaveJobDetailsLocally } from '@/jobs/saveLocally'
import { LoadJobDetails } from '@/server/jobs'
import { LiveStockLogin } from '@/server/stock'
import { ReloadVan } from '@/stock/vanReload'
import { useBackOffice } from './backOffice'
import { liveStock, setCompany } from './fitter'

/** Accepted; the van has its tyre. */
export const jobId = '50008'

/** Gives the fitter a van with all that the stand-in has on it, and the job. */
export async function useVan() {
  useBackOffice()
  setCompany(liveStock)
  await LiveStockLogin('VN12ABC')
  device.set('wmsCurrentTransactionCount', '41')
  await SaveJobDetailsLocally(await LoadJobDetails(jobId))
  expect(await ReloadVan()).toBeNull()
}
