import { expect, vi } from 'vitest'
import { BackOffice } from '../backoffice/backOffice.ts'
import { sampleCompany } from '../backoffice/endpoints.ts'
import { sampleToken } from '../backoffice/sample/users.ts'
import { device, session } from '@/device/stores'
import { silence } from '@/server/transport'

const origin = 'http://company.test'
let company: BackOffice

/** The app's calls go to the stand-in, without a port and signed in. */
export function useBackOffice(vehicles = 200) {
  company = new BackOffice(() => sampleCompany(vehicles))
  device.set('connectionstring', `${origin}/api`)
  session.set('sessiontoken', sampleToken)
  silence.lasts = false
  vi.stubGlobal('fetch', async (input: string, init: RequestInit) => {
    const answer = company.handle(new Request(input, init))
    const given = new Promise<never>((_, reject) =>
      init.signal?.addEventListener('abort', () => reject(init.signal!.reason as Error)),
    )
    return Promise.race([answer, given])
  })
}

export async function control<T>(door: 'requests' | 'answers', body?: unknown): Promise<T> {
  const init =
    body === undefined
      ? {}
      : { method: 'POST', body: JSON.stringify(body), headers: { 'Content-Type': 'application/json' } }
  return (await company.handle(new Request(`${origin}/control/${door}`, init))).json() as Promise<T>
}

interface Asked {
  method: string
  path: string
  query: Record<string, string>
  body: unknown
}

/** What the stand-in was asked since the last look, without the tokens. */
export async function asked(): Promise<Asked[]> {
  const requests = await control<Asked[]>('requests')
  company.forget()
  for (const { query, body } of requests)
    for (const fields of [query, body as object | null]) if (fields) delete (fields as { token?: string }).token
  return requests
}

/** Orders answers for one path, one after the other; the last stays. */
export async function answers(path: string, ...bodies: unknown[]) {
  for (const [place, body] of [...bodies.entries()].reverse()) {
    await control('answers', { path, body, times: place === bodies.length - 1 ? undefined : 1 })
  }
}

/** The next answer for this path waits until the test lets it come: as it would have been, or another one. */
export async function hold(path: string) {
  await control('answers', { path, held: true, times: 1 })
  return {
    isAsked: () => vi.waitFor(() => expect(company.holds(path)).toBe(true), { interval: 1 }),
    answer: (other?: { status?: number; body?: unknown }) =>
      control('answers', { path, times: other ? 1 : 0, ...other }),
  }
}
