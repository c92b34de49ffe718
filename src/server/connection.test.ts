/*
 * Checks how calls to the server behave when it answers, refuses, stays silent or breaks off, and
 * how fields and token are laid out in a request. Most tests tell a simulated back office what to
 * answer and then read the requests it received, the log table or the prompts. Whether the server
 * was last there is remembered between calls, so the order of calls within a test matters.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { beforeEach, expect, test, vi } from 'vitest'
import { control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { page } from '@/device/page'
import { prompts } from '@/device/prompts'
import { AuthenticateLogin } from './account'
import { CheckConnectionToServer, isServerThere, askForServer } from './connection'
import { device, session } from '@/device/stores'
import { SignedOut } from './failures'
import { callServer, send } from './transport'

const path = '/TabletAPI/SignalHeartbeat'
const log = () => rows('select location, description, errorcode, isapicall from log')

beforeEach(() => useBackOffice())

test('a server that answers, whatever it says', async () => {
  await control('answers', { path, body: null })
  expect(await CheckConnectionToServer()).toMatchObject({ quality: 'ok' })
  expect(await control('requests')).toMatchObject([
    { method: 'GET', path, query: { token: session.get('sessiontoken') } },
  ])
  expect(await log()).toEqual([])
})

// An error from the server and no answer at all are judged alike; only the code in the log tells
// them apart.
test.each([
  [{ status: 500, body: 'Oh' }, 500],
  [{ status: 0 }, 0],
])('answer %j counts as no connection and is logged', async (answer, code) => {
  await control('answers', { path, ...answer })
  expect(await CheckConnectionToServer()).toEqual({ quality: 'none', time: 45_000 })
  expect(await log()).toEqual([['CheckConnectionToServer', 'error', code, 'true']])
})

test('the log tells when the server was lost and when it came back, not each call between', async () => {
  // This first call makes the server known as present, and whatever it logged is removed. Of the
  // five calls that follow, three fail and two succeed, yet only the first failure and the first
  // success leave a line.
  await CheckConnectionToServer()
  await rows('delete from log')
  await control('answers', { path, status: 0, times: 3 })
  for (let call = 0; call < 5; call++) await CheckConnectionToServer()
  expect((await log()).map(([, description]) => description)).toEqual(['error', 'The server is back'])
})

test('a step waits for a silent server once, and no more until it has answered again', async () => {
  vi.useFakeTimers()
  const heartbeats = async () => (await control<unknown[]>('requests')).length
  // Both delayed answers are used up by the heartbeats of the steps, so the request of
  // askForServer further down is answered at once.
  await control('answers', { path, delay: 60_000, times: 2 })
  const first = isServerThere()
  await vi.advanceTimersByTimeAsync(10_000)
  // The clock is not moved on any more after the ten seconds, so the second and third step can
  // only settle because they don't wait.
  expect([await first, await isServerThere(), await isServerThere(), await heartbeats()]).toEqual([
    false,
    false,
    false,
    2,
  ])

  // Who needs the server has it asked all the same.
  expect([await askForServer(), await isServerThere()]).toEqual([true, true])
  vi.useRealTimers()
})

test('a time-out is not logged', async () => {
  await control('answers', { path, delay: 200 })
  await expect(callServer({ path, timeout: 20 }, 'common', 'here')).rejects.toMatchObject({
    request: { kind: 'timeout', status: 0 },
  })
  expect(await log()).toEqual([])
})

test('a name and password are not sent on to where a redirect leads', async () => {
  const addresses: string[] = []
  const server = createServer(({ url }, answer) => {
    addresses.push(url!)
    // A 307 tells the client to repeat the same method and body at the new address, so following
    // it would send the password again. One recorded address shows that it was not followed.
    answer.writeHead(307, { Location: '/elsewhere' }).end()
  }).listen(0)
  // The real fetch is needed here, since the request has to reach the server opened above on a
  // free port.
  vi.unstubAllGlobals()
  device.set('connectionstring', `http://localhost:${(server.address() as AddressInfo).port}`)
  await expect(AuthenticateLogin('sam.hartley', 'tyres', 'D1', '')).rejects.toMatchObject({ status: 0 })
  server.close()
  expect(addresses).toEqual(['/TabletAPI/KorvelTabletLogin_WithLocking'])
})

test('an answer that does not read as JSON is a failure, and the log holds no token', async () => {
  vi.stubGlobal('fetch', async () => new Response('', { status: 200 }))
  // An empty body is not JSON. The failure keeps status 200, which sets it apart from a missing
  // connection with status 0.
  await expect(callServer({ path }, 'common', 'here')).rejects.toMatchObject({ status: 200 })
  const [[details]] = (await rows('select details from log')) as [[string]]
  expect(details).toMatch(/^%22Time stamp: .* GMT.*\|   Current Page: null\|   Data: \{/)
  expect(details).not.toContain(session.get('sessiontoken'))
})

test('an answer that breaks off counts as none', async () => {
  const body = new ReadableStream({
    // The status 200 has already arrived when the body fails after three bytes. The call must
    // still count as unanswered, hence status 0.
    start: stream => (stream.enqueue(new Uint8Array(3)), stream.error(new TypeError('network'))),
  })
  vi.stubGlobal('fetch', async () => new Response(body, { status: 200 }))
  await expect(callServer({ path }, 'common', 'here')).rejects.toMatchObject({ status: 0 })
})

test('a rejected session is told once and leads to the sign-in screen, even if nothing can be logged', async () => {
  // Without its table any attempt to write to the log fails, and that must not keep the user from
  // being signed out.
  await rows('drop table log')
  session.set('sessiontoken', 'old')
  const visit = page.value.visit
  const calls = [CheckConnectionToServer(), CheckConnectionToServer()]
  // Attached before the wait below, so that neither rejection goes unhandled while the alert is
  // still open.
  const ended = Promise.allSettled(calls)
  await vi.waitFor(() =>
    expect(prompts.map(prompt => 'text' in prompt && prompt.text)).toContain('Invalid Session Token - logging out...'),
  )
  // Goes through a copy, because answering a prompt may change the list.
  for (const prompt of [...prompts]) if (prompt.kind === 'alert') prompt.answer()
  expect((await ended).map(call => call.status === 'rejected' && call.reason instanceof SignedOut)).toEqual([
    true,
    true,
  ])
  // Two rejected calls raise the visit by one only, so the sign-in screen is opened once.
  expect(page.value).toEqual({ screen: 'index', visit: visit + 1 })
})

test('a late answer to an earlier session does not end the present one', async () => {
  session.set('sessiontoken', 'old')
  await control('answers', { path, status: 401, delay: 20 })
  const call = CheckConnectionToServer()
  // The token changes while the 401 is still on its way. The call itself rejects as signed out,
  // but no prompt appears, as the refusal concerns a token no longer in use.
  session.set('sessiontoken', 'new')
  await expect(call).rejects.toThrow(SignedOut)
  expect(prompts).toEqual([])
})

test('what can not be sent is no missing connection', async () => {
  // An invalid date throws a RangeError when it is turned into text. That error must come through
  // as it is and not be reported as a lost server.
  await expect(callServer({ path, fields: { at: new Date('soon') } }, 'common', 'here')).rejects.toThrow(RangeError)
})

test.each([
  [
    'query',
    { method: 'GET', query: { token: 'T', when: '1970-01-01T00:00:00.000Z', none: '', flag: 'false', text: 'a b+ü' } },
  ],
  [
    'form',
    { method: 'POST', body: { token: 'T', when: '1970-01-01T00:00:00.000Z', none: '', flag: 'false', text: 'a b+ü' } },
  ],
] as const)('fields of a %s', async (form, asked) => {
  session.set('sessiontoken', 'T')
  // Covers the values that are easily lost on the way: null arrives as an empty text, false as
  // 'false' and a date in ISO form, while the plus sign and the ü must survive the encoding.
  const fields = { when: new Date(0), none: null, flag: false, text: 'a b+ü' }
  await send({ path: '/x', form, fields }).catch(() => {})
  expect(await control('requests')).toMatchObject([asked])
})

// The token goes into the body for json and multipart, but into the query for address, where the
// body is a plain list with no room for it. Repeated names such as id[] must all arrive, and a
// token of null is left out.
test.each([
  [
    { form: 'json', body: { answers: [1] } },
    { query: {}, body: { token: 'T', answers: [1] } },
  ],
  [
    { form: 'address', body: [1] },
    { query: { token: 'T' }, body: [1] },
  ],
  [
    {
      form: 'multipart',
      parts: [
        ['id[]', '1'],
        ['id[]', '2'],
      ],
    },
    { query: {}, body: { token: 'T', 'id[]': ['1', '2'] } },
  ],
  [{ token: null }, { query: {} }],
] as const)('%j', async (call, asked) => {
  session.set('sessiontoken', 'T')
  // Only the request matters here, so a failed answer is ignored.
  await send({ path: '/x', ...call }).catch(() => {})
  expect(await control('requests')).toMatchObject([asked])
})
