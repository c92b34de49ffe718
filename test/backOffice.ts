import { expect, vi } from 'vitest'
import { BackOffice } from '../backoffice/backOffice.ts'
import { sampleCompany } from '../backoffice/endpoints.ts'
import { sampleToken } from '../backoffice/sample/users.ts'
import { device, session } from '@/device/stores'
import { silence } from '@/server/transport'

const origin = 'http://company.test'
let company: BackOffice

/** Sends the app's calls to a new stand-in server in this process, with the first sample user signed in. */
export function useBackOffice(vehicles = 200) {
  company = new BackOffice(() => sampleCompany(vehicles))
  device.set('connectionstring', `${origin}/api`)
  session.set('sessiontoken', sampleToken)
  silence.lasts = false
  vi.stubGlobal('fetch', async (input: string, init: RequestInit) => {
    const answer = company.handle(new Request(input, init))
    const cancelled = new Promise<never>((_, reject) =>
      init.signal?.addEventListener('abort', () => reject(init.signal!.reason as Error)),
    )
    return Promise.race([answer, cancelled])
  })
}

/** Calls one of the doors that only the stand-in has. */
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

/** Gives the requests since the last call of this function, without their tokens. */
export async function asked(): Promise<Asked[]> {
  const requests = await control<Asked[]>('requests')
  company.forget()
  for (const { query, body } of requests)
    for (const fields of [query, body as object | null]) if (fields) delete (fields as { token?: string }).token
  return requests
}

/** Orders answers for a path, in the order in which they are given. The last one is given to all later requests too. */
export async function answers(path: string, ...bodies: unknown[]) {
  for (const [place, body] of [...bodies.entries()].reverse()) {
    await control('answers', { path, body, times: place === bodies.length - 1 ? undefined : 1 })
  }
}

/**
 * Keeps the next answer for this path back until the test calls `answer`: with the answer to give, or without one for
 * the stand-in's own.
 */
export async function hold(path: string) {
  await control('answers', { path, held: true, times: 1 })
  return {
    isAsked: () => vi.waitFor(() => expect(company.holds(path)).toBe(true), { interval: 1 }),
    answer: (other?: { status?: number; body?: unknown }) =>
      control('answers', { path, times: other ? 1 : 0, ...other }),
  }
}
