import { device, session } from '@/device/stores'
import { CallFailed, foundServer, HandleAPIError, NoList, SignedOut, type FailedRequest } from './failures'

export type Field = string | number | boolean | Date | null | undefined
export type Fields = Record<string, Field>

export interface Call {
  /** Behind the base address. */
  path: string
  /** `query` is a GET; the others post. `address` is a JSON body with the token in the address. */
  form?: 'query' | 'form' | 'json' | 'address' | 'multipart'
  /** The session's token unless the caller has one; null where none is sent. */
  token?: string | null
  /** Where a form has it, if not in its field `token`. */
  tokenIn?: 'address' | 'Token'
  fields?: Fields
  /** What `json` and `address` send, and the parts of `multipart`. */
  body?: unknown
  parts?: readonly (readonly [string, string | Blob])[]
  /** `marked` reads JSON where the answer says that it is. */
  answer?: 'json' | 'text' | 'marked'
  /** What is handed on of the answer. An answer that it can't read is a failure. */
  take?: (answer: never) => unknown
  timeout?: number
  /** Told of a failure before the common handling. */
  failed?: (failure: CallFailed) => Promise<unknown>
}

/** No caller sets a limit but the connection check. What is being sent can take long, a silent server is given up sooner. */
const patience = { sending: 15 * 60_000, silence: 60_000 }

/** From a heartbeat without an answer to the next answer. */
export const silence = { lasts: false }

/** Ends the call when nothing has come for so long; a whole limit is not put off by what comes. */
function watch(call: Call) {
  const control = new AbortController()
  const small = call.form === undefined || call.form === 'query' || call.form === 'form'
  const limit = call.timeout ?? (small ? patience.silence : patience.sending)
  const start = () => setTimeout(() => control.abort(new DOMException('No answer', 'TimeoutError')), limit)
  let timer = start()
  return {
    signal: control.signal,
    heard: () => {
      if (call.timeout !== undefined) return
      clearTimeout(timer)
      timer = start()
    },
    end: () => clearTimeout(timer),
  }
}

async function textOfAnswer(answer: Response, heard: () => void): Promise<string> {
  const reader = answer.body?.getReader()
  const decoder = new TextDecoder()
  let text = ''
  for (;;) {
    heard()
    const part = await reader?.read()
    if (!part || part.done) return text + decoder.decode()
    text += decoder.decode(part.value, { stream: true })
  }
}

const textOf = (value: Field) =>
  value === null || value === undefined ? '' : value instanceof Date ? value.toISOString() : String(value)

function requestOf({
  path,
  form = 'query',
  fields = {},
  tokenIn,
  body,
  parts = [],
  ...call
}: Call): [string, RequestInit] {
  const address = `${device.get('connectionstring')}${path}`
  const token = call.token === undefined ? session.get('sessiontoken') : call.token
  const encoded = () =>
    new URLSearchParams(
      Object.entries(
        call.token === null || tokenIn === 'address' ? fields : { [tokenIn ?? 'token']: token, ...fields },
      ).map(([name, value]) => [name, textOf(value)]),
    )
  const json = (value: unknown) => ({
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(value),
  })
  switch (form) {
    case 'query': {
      const query = encoded().toString()
      return [query ? `${address}?${query}` : address, { method: 'GET' }]
    }
    case 'form':
      return [tokenIn === 'address' ? `${address}?token=${token}` : address, { method: 'POST', body: encoded() }]
    case 'json':
      return [address, json({ token, ...(body as object) })]
    case 'address':
      return [`${address}?token=${token}`, json(body)]
    case 'multipart': {
      const data = new FormData()
      data.append('token', String(token))
      for (const [name, value] of parts) data.append(name, value)
      return [address, { method: 'POST', body: data }]
    }
  }
}

/** Resolves to what the server answered, or rejects with `CallFailed`, or with `NoList` for a list without a value. */
export async function send<T>(call: Call): Promise<T> {
  const failure: FailedRequest = { kind: 'error', status: 0, statusText: '', responseText: '' }
  const [address, init] = requestOf(call)
  const { signal, heard, end } = watch(call)
  try {
    // Some of the GETs change something, and what was kept of an earlier answer says nothing of now.
    // What is posted, a password too, goes to this server alone.
    const redirect = init.method === 'POST' ? 'error' : 'follow'
    const response = await fetch(address, { ...init, cache: 'no-store', redirect, signal })
    // An answer that breaks off is none.
    failure.responseText = await textOfAnswer(response, heard)
    silence.lasts = false
    Object.assign(failure, { status: response.status, statusText: response.statusText })
    if (!response.ok) throw new Error(response.statusText)
    failure.kind = 'parsererror'
    const marked = response.headers.get('Content-Type')?.includes('json') ?? false
    const asText = call.answer === 'text' || (call.answer === 'marked' && !marked)
    if (asText && failure.responseText.trimStart().startsWith('<')) throw new Error('A page from somebody on the way')
    const answer = (asText ? failure.responseText : JSON.parse(failure.responseText)) as never
    return (call.take ? call.take(answer) : answer) as T
  } catch (error) {
    if (error instanceof NoList) throw error
    if ((error as Error).name === 'TimeoutError') failure.kind = 'timeout'
    throw new CallFailed(failure, error)
  } finally {
    end()
  }
}

/**
 * The same with the common handling: a failure is logged under these names, and a 401 signs out. What still asks after the fitter
 * has signed out ends without a word.
 */
export async function callServer<T>(call: Call, file: string, location: string): Promise<T> {
  const token = session.get('sessiontoken')
  if (call.token === undefined && token === null) throw new SignedOut()
  try {
    const answer = await send<T>(call)
    foundServer()
    return answer
  } catch (error) {
    if (error instanceof CallFailed) {
      await call.failed?.(error)
      const earlierSession = call.token === undefined && token !== session.get('sessiontoken')
      await HandleAPIError(error, file, location, earlierSession)
    }
    throw error
  }
}
