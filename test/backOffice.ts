import { vi } from 'vitest'
import { BackOffice } from '../backoffice/backOffice.ts'
import { sampleCompany, sampleToken } from '../backoffice/company.ts'
import { device, session } from '@/device/stores'

const origin = 'http://company.test'
let company: BackOffice

/** The app's calls go to the stand-in, without a port and signed in. */
export function useBackOffice() {
  company = new BackOffice(sampleCompany)
  device.set('connectionstring', `${origin}/api`)
  session.set('sessiontoken', sampleToken)
  vi.stubGlobal('fetch', async (input: string, init: RequestInit) => {
    const answer = company.handle(new Request(input, init))
    const given = new Promise<never>((_, reject) =>
      init.signal?.addEventListener('abort', () => reject(init.signal!.reason as Error)))
    return Promise.race([answer, given])
  })
}

export async function control<T>(door: 'requests' | 'answers', body?: unknown): Promise<T> {
  const init = body === undefined ? {} : { method: 'POST', body: JSON.stringify(body), headers: { 'Content-Type': 'application/json' } }
  return (await company.handle(new Request(`${origin}/control/${door}`, init))).json() as Promise<T>
}
