/** What the stand-in was asked, as `GET /control/requests` lists it. */
export interface Asked {
  method: string
  path: string
  query: Record<string, string>
  /** Forms as fields; a field that comes more than once as a list. */
  body: unknown
}

interface Answer {
  path: string
  /** 0 breaks the connection. */
  status?: number
  body?: unknown
  /** In milliseconds. */
  delay?: number
  /** It waits until another answer is ordered for this path, and then is that one. */
  held?: boolean
  /** For ever where it is left out. */
  times?: number
}

/** The connection broke before an answer came. */
export class Broken extends Error {}

/** An answer other than 200 with a JSON body. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    readonly text = '',
  ) {
    super(text)
  }
}

/** The request can't be carried out as it is, and the answer says why. */
export const mistake = (ExceptionMessage: string, status = 400) =>
  new Refusal(status, JSON.stringify({ Message: 'An error has occurred.', ExceptionMessage }))

export type Endpoint = (asked: Asked) => unknown

const fieldsOf = (entries: Iterable<[string, unknown]>) => {
  const fields: Record<string, unknown> = {}
  for (const [name, value] of entries) {
    const held = fields[name]
    fields[name] = held === undefined ? value : [held, value].flat()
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

const json = (value: unknown, status = 200) =>
  new Response(typeof value === 'string' && status !== 200 ? value : JSON.stringify(value ?? null), {
    status,
    headers: { 'Content-Type': 'application/json' },
  })

/**
 * A stand-in for the company's server. `make` gives its endpoints by path, over sample data and memory as new.
 */
export class BackOffice {
  private requests: Asked[] = []
  private answers: Answer[] = []
  /** What waits for another order, by path. */
  private held: { path: string; goOn: () => void }[] = []
  private endpoints: Record<string, Endpoint>

  constructor(private readonly make: () => Record<string, Endpoint>) {
    this.endpoints = make()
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
    return (await this.told(asked.path)) ?? this.answer(asked)
  }

  forget() {
    this.requests = []
  }

  /** Whether a request for this path waits for its answer. */
  holds(path: string): boolean {
    return this.held.some(waiting => waiting.path === path)
  }

  private control({ path, body }: Asked): Response {
    switch (path) {
      case '/control/requests':
        return json(this.requests)
      case '/control/answers':
        this.order(body as Answer)
        return json(true)
      case '/control/reset':
        this.forget()
        this.answers = []
        this.held = []
        this.endpoints = this.make()
        return json(true)
      default:
        return json('No such door', 404)
    }
  }

  private order(answer: Answer) {
    this.answers = [answer, ...this.answers.filter(({ path, held }) => path !== answer.path || !held)]
    const { held } = this
    this.held = held.filter(({ path }) => path !== answer.path)
    for (const { path, goOn } of held) if (path === answer.path) goOn()
  }

  /** An answer that was ordered for this path. */
  private async told(path: string): Promise<Response | null> {
    const answer = this.answers.find(answer => answer.path === path && answer.times !== 0)
    if (!answer) return null
    if (answer.times) answer.times--
    if (answer.held) {
      await new Promise<void>(goOn => this.held.push({ path, goOn }))
      return this.told(path)
    }
    if (answer.delay) await new Promise(passed => setTimeout(passed, answer.delay))
    if (answer.status === 0) throw new Broken()
    return answer.status === undefined && answer.body === undefined ? null : json(answer.body, answer.status)
  }

  private answer(asked: Asked): Response {
    const endpoint = this.endpoints[asked.path]
    if (!endpoint) return json(`No endpoint ${asked.path}`, 404)
    try {
      return json(endpoint(asked))
    } catch (error) {
      if (error instanceof Refusal) return json(error.text, error.status)
      throw error
    }
  }
}
