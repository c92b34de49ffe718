/** A request to the stand-in, as `GET /control/requests` lists it. */
export interface Asked {
  method: string
  path: string
  query: Record<string, string>
  /** A form is an object of its fields. A field that came more than once holds a list. */
  body: unknown
}

/** An answer that a test has ordered for the requests of a path. */
interface OrderedAnswer {
  path: string
  /** 0 breaks the connection, 204 answers without a body. Without status and body the endpoint itself answers. */
  status?: number
  body?: unknown
  /** In milliseconds. */
  delay?: number
  /** Keeps the request waiting until another answer is ordered for the path, and then gives that one. */
  held?: boolean
  /** For so many requests. Without it the answer is given until another one is ordered. */
  times?: number
}

/** Means that the connection is to break instead of an answer. */
export class Broken extends Error {}

/** An endpoint throws this to answer with another status than 200. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    readonly text = '',
  ) {
    super(text)
  }
}

/** Makes the refusal of a request that can't be carried out. Its answer says why. */
export const mistake = (ExceptionMessage: string, status = 400) =>
  new Refusal(status, JSON.stringify({ Message: 'An error has occurred.', ExceptionMessage }))

export type Endpoint = (asked: Asked) => unknown

const fieldsOf = (entries: Iterable<[string, unknown]>) => {
  const fields: Record<string, unknown> = {}
  for (const [name, value] of entries) {
    const earlier = fields[name]
    fields[name] = earlier === undefined ? value : [earlier, value].flat()
  }
  return fields
}

async function bodyOf(request: Request): Promise<unknown> {
  if (request.method === 'GET') return null
  const type = request.headers.get('Content-Type') ?? ''
  if (type.includes('form')) return fieldsOf(await request.formData())
  const text = await request.text()
  return type.includes('json') ? JSON.parse(text) : text || null
}

function json(value: unknown, status = 200) {
  if (status === 204) return new Response(null, { status })
  const text = typeof value === 'string' && status !== 200 ? value : JSON.stringify(value ?? null)
  return new Response(text, { status, headers: { 'Content-Type': 'application/json' } })
}

/**
 * A stand-in for the company's server. `makeEndpoints` gives its endpoints by path, with fresh sample data that
 * remembers nothing.
 */
export class BackOffice {
  private requests: Asked[] = []
  private orderedAnswers: OrderedAnswer[] = []
  /** The requests that wait until another answer is ordered for their path. */
  private waitingRequests: { path: string; goOn: () => void }[] = []
  private endpoints: Record<string, Endpoint>

  constructor(private readonly makeEndpoints: () => Record<string, Endpoint>) {
    this.endpoints = makeEndpoints()
  }

  async handle(request: Request): Promise<Response> {
    const { pathname, searchParams } = new URL(request.url)
    const asked: Asked = {
      method: request.method,
      path: pathname.replace(/^\/api/, ''),
      query: fieldsOf(searchParams) as Record<string, string>,
      body: await bodyOf(request),
    }
    if (pathname.startsWith('/control/')) return this.control(asked)
    this.requests.push(asked)
    return (await this.giveOrderedAnswer(asked.path)) ?? this.answer(asked)
  }

  forget() {
    this.requests = []
  }

  /** Tells whether a request for this path waits for its answer. */
  holds(path: string): boolean {
    return this.waitingRequests.some(waiting => waiting.path === path)
  }

  private control({ path, body }: Asked): Response {
    switch (path) {
      case '/control/requests':
        return json(this.requests)
      case '/control/answers':
        this.orderAnswer(body as OrderedAnswer)
        return json(true)
      case '/control/reset':
        this.forget()
        this.orderedAnswers = []
        this.waitingRequests = []
        this.endpoints = this.makeEndpoints()
        return json(true)
      default:
        return json('No such door', 404)
    }
  }

  /** The answer ordered last counts first, and requests that wait for it go on. */
  private orderAnswer(answer: OrderedAnswer) {
    const others = this.orderedAnswers.filter(({ path, held }) => path !== answer.path || !held)
    this.orderedAnswers = [answer, ...others]
    const waiting = this.waitingRequests
    this.waitingRequests = waiting.filter(({ path }) => path !== answer.path)
    for (const { path, goOn } of waiting) if (path === answer.path) goOn()
  }

  /** Null means that no answer is ordered for the path, so that its endpoint answers. */
  private async giveOrderedAnswer(path: string): Promise<Response | null> {
    const answer = this.orderedAnswers.find(answer => answer.path === path && answer.times !== 0)
    if (!answer) return null
    if (answer.times) answer.times--
    if (answer.held) {
      await new Promise<void>(goOn => this.waitingRequests.push({ path, goOn }))
      return this.giveOrderedAnswer(path)
    }
    if (answer.delay) await new Promise(passed => setTimeout(passed, answer.delay))
    if (answer.status === 0) throw new Broken()
    return answer.status === undefined && answer.body === undefined ? null : json(answer.body, answer.status)
  }

  private answer(asked: Asked): Response {
    const endpoint = this.endpoints[asked.path]
    if (!endpoint) {
      const reason = `No endpoint ${asked.path}`
      return new Response(reason, { status: 404, statusText: reason })
    }
    try {
      return json(endpoint(asked))
    } catch (error) {
      if (error instanceof Refusal) return json(error.text, error.status)
      throw error
    }
  }
}
