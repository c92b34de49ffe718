/*
 * Signs a fitter in and accepts the listed jobs twice, first with the back office's answers as
 * they come and then with the successful ones rewritten, and expects both runs to end alike.
 * `begin` puts a receiver between the program and `fetch`; `otherwise` walks the parsed JSON and
 * writes its values in another form. What is compared covers the texts shown, the job list, the
 * outcomes and the rows of the tables other than `log`.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { useBackOffice } from '~test/backOffice'
import { rows, useCreated } from '~test/database'
import { schema } from '@/database/schema/schema'
import { UserSignIn } from '@/screens/index/signIn'
import { signInTexts } from '@/screens/index/texts'
import { companySettings } from '@/server/companySettings'
import { AcceptJob } from './accept'
import { PopulateToDoList } from './list'

afterEach(() => vi.useRealTimers())

const isDate = /^\d{4}-\d\d-\d\dT[\d:.]+Z?$/
const isNumberAsText = /(number|code|barcode|telephone|index|reference)$/i
const isId = /(id|type|status)$|^[bps]?$/i

/** Writes the value as other servers do. */
function otherwise(value: unknown, name = ''): unknown {
  // A filled list gets an extra null row in front, while an empty one stays empty. Rows are passed
  // on without a name, and the empty name matches `isId`, so [5] becomes [null, '5'].
  if (Array.isArray(value)) return value.length ? [null, ...value.map(row => otherwise(row))] : value
  if (typeof value === 'boolean' || (typeof value === 'number' && isId.test(name))) return String(value)
  if (typeof value === 'string') {
    if (isNumberAsText.test(name) && /^[1-9]\d*$/.test(value)) return Number(value)
    // Without the added Z, a time that lacks one would be read in the local zone.
    // '2026-12-22T08:00:00' gives /Date(1797926400000)/.
    return isDate.test(value) ? `/Date(${Date.parse(value.replace(/Z?$/, 'Z'))})/` : value
  }
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, otherwise(member, key)]))
}

async function answerOtherwise(answer: Response) {
  if (!answer.ok) return answer
  return new Response(JSON.stringify(otherwise(await answer.json())), { headers: answer.headers })
}

/** The fitter signs in on a new device and accepts all jobs. Gives what he has seen, and what the device holds. */
async function begin(receive: (answer: Response) => Response | Promise<Response>) {
  localStorage.clear()
  useCreated()
  useBackOffice(60)
  // Taken before the stub is set, since the stub would otherwise call itself without end.
  const ask = fetch
  vi.stubGlobal('fetch', async (...request: Parameters<typeof fetch>) => receive(await ask(...request)))
  const told: string[] = []
  const tell = (text: string) => void told.push(text)
  await UserSignIn('ida.brook', 'tyres', {
    texts: signInTexts.english,
    registration: null,
    warn: tell,
    alert: async text => tell(text),
    askForVan: async () => 'VN12ABC',
    askToRefreshVehicles: async () => false,
    offer: async () => false,
  })
  const { jobs } = await PopulateToDoList()
  const outcomes = []
  for (const { jobId } of jobs) outcomes.push(await AcceptJob(jobId, companySettings(), async () => true))
  const tables = Object.keys(schema).filter(name => name !== 'log')
  const held = await Promise.all(tables.map(async name => [name, await rows(`select * from ${name}`)]))
  return { told, jobs, outcomes, held: JSON.stringify(held).replaceAll('.000Z"', '"').split('],[') }
}

test('whichever way the server writes its answers, the fitter can work and the device holds the same', async () => {
  // The clock stands still in both runs, so stored times can't differ between them, while real
  // timers go on.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.parse('2026-12-22T08:00:00Z') })
  const usual = await begin(answer => answer)
  // Without this check, two runs that failed alike would pass. An empty job list fails it as well,
  // since its set of outcomes is empty.
  expect([usual.told, new Set(usual.outcomes)]).toEqual([[], new Set(['accepted'])])
  expect(await begin(answerOtherwise)).toEqual(usual)
})
