import { device, session } from '@/device/stores'
import { CallFailed, noteAnswer, HandleAPIError, NoList, SignedOut, type FailedRequest } from './failures'
import { readJson } from './reading'

export type Field = string | number | boolean | Date | null | undefined
export type Fields = Record<string, Field>

export interface Call {
  /** It follows the server's address. */
  path: string
  /** `query` makes a GET, all others a POST. `address` sends a JSON body with the token in the address. */
  form?: 'query' | 'form' | 'json' | 'address' | 'multipart'
  /** The session's token where it is left out. Null sends none. */
  token?: string | null
  /** Where a form has the token, if not in its field `token`. */
  tokenIn?: 'address' | 'Token'
  fields?: Fields
  /** For `json` and `address`; `multipart` has `parts`. */
  body?: unknown
  parts?: readonly (readonly [string, string | Blob])[]
  /** `marked` reads JSON only where the answer says that it is JSON. */
  answer?: 'json' | 'text' | 'marked'
  /**
   * Turns the answer into what the caller gets. Where it throws, the call has failed. `hasNoContent` tells a success
   * without a value from the value null.
   */
  take?: (answer: never, hasNoContent: boolean) => unknown
  timeout?: number
  /** Called with a failure before the common handling of failures. */
  failed?: (failure: CallFailed) => Promise<unknown>
}

/**
 * After so many milliseconds without a sign of life a call is given up. Photos can take long to send on a slow network.
 */
const longestSilence = { small: 60_000, large: 15 * 60_000 }

/** `lasts` is true from a check of the connection that had no answer until the server answers anything. */
export const silence = { lasts: false }

/** Gives the call up when nothing has come for too long. A `timeout` of the caller limits the whole call instead. */
function watchForSilence(call: Call) {
  const control = new AbortController()
  const isSmall = call.form === undefined || call.form === 'query' || call.form === 'form'
  const limit = call.timeout ?? (isSmall ? longestSilence.small : longestSilence.large)
  const startTimer = () => setTimeout(() => control.abort(new DOMException('No answer', 'TimeoutError')), limit)
  let timer = startTimer()
  return {
    signal: control.signal,
    noteSignOfLife: () => {
      if (call.timeout !== undefined) return
      clearTimeout(timer)
      timer = startTimer()
    },
    end: () => clearTimeout(timer),
  }
}

async function textOfAnswer(answer: Response, noteSignOfLife: () => void): Promise<string> {
  const reader = answer.body?.getReader()
  const decoder = new TextDecoder()
  let text = ''
  for (;;) {
    noteSignOfLife()
    const part = await reader?.read()
    if (!part || part.done) return text + decoder.decode()
    text += decoder.decode(part.value, { stream: true })
  }
}

function textOf(value: Field): string {
  if (value === null || value === undefined) return ''
  return value instanceof Date ? value.toISOString() : String(value)
}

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
  const hasTokenField = call.token !== null && tokenIn !== 'address'
  const sentFields = hasTokenField ? { [tokenIn ?? 'token']: token, ...fields } : fields
  const encodeFields = () =>
    new URLSearchParams(Object.entries(sentFields).map(([name, value]) => [name, textOf(value)]))
  const json = (value: unknown) => ({
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(value),
  })
  switch (form) {
    case 'query': {
      const query = encodeFields().toString()
      return [query ? `${address}?${query}` : address, { method: 'GET' }]
    }
    case 'form':
      return [tokenIn === 'address' ? `${address}?token=${token}` : address, { method: 'POST', body: encodeFields() }]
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

/** The status of a success without a value, as for "done" and "there is none". */
const noContent = 204

function valueOf({ status, headers }: Response, text: string, kind: Call['answer']): unknown {
  if (status === noContent) return kind === 'text' ? '' : null
  const isMarkedAsJson = headers.get('Content-Type')?.includes('json') ?? false
  const isText = kind === 'text' || (kind === 'marked' && !isMarkedAsJson)
  if (isText && text.trimStart().startsWith('<')) throw new Error('A page from somebody on the way')
  return isText ? text : readJson(text)
}

/** Gives the server's answer. It rejects with `CallFailed`, or with `NoList` where the value of a list is missing. */
export async function send<T>(call: Call): Promise<T> {
  const failure: FailedRequest = { kind: 'error', status: 0, statusText: '', responseText: '' }
  const [address, init] = requestOf(call)
  const { signal, noteSignOfLife, end } = watchForSilence(call)
  try {
    // No answer may come from a cache, since some of the GETs change something on the server. A POST follows no
    // redirect: it could take a password to another server.
    const redirect = init.method === 'POST' ? 'error' : 'follow'
    const response = await fetch(address, { ...init, cache: 'no-store', redirect, signal })
    // An answer that breaks off counts as none, so the status is only set once all of it is there.
    failure.responseText = await textOfAnswer(response, noteSignOfLife)
    silence.lasts = false
    Object.assign(failure, { status: response.status, statusText: response.statusText })
    if (!response.ok) throw new Error(response.statusText)
    failure.kind = 'parsererror'
    const answer = valueOf(response, failure.responseText, call.answer) as never
    return (call.take ? call.take(answer, response.status === noContent) : answer) as T
  } catch (error) {
    if (error instanceof NoList) throw error
    if ((error as Error).name === 'TimeoutError') failure.kind = 'timeout'
    throw new CallFailed(failure, error)
  } finally {
    end()
  }
}

/**
 * Does the same and handles failures: they are logged under these names, and a 401 signs the fitter out. A call after
 * he has signed out is not sent.
 */
export async function callServer<T>(call: Call, file: string, location: string): Promise<T> {
  const token = session.get('sessiontoken')
  if (call.token === undefined && token === null) throw new SignedOut()
  try {
    const answer = await send<T>(call)
    noteAnswer()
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
