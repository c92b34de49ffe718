/*
 * Answers requests under `/api/` and `/control/` inside the Vite server, in development and in
 * preview alike. Node's request becomes a web `Request`, the one `BackOffice` of that server
 * handles it, and its `Response` is copied back into Node's answer. Other requests pass on to
 * Vite.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import type { Plugin, PreviewServer, ViteDevServer } from 'vite'
import { BackOffice, Broken } from './backOffice.ts'
import { sampleCompany } from './endpoints.ts'
import { samplePassword, sampleUser } from './sample/users.ts'

const requestOf = (message: IncomingMessage) => {
  // Node's `Request` throws on a stream as body without `duplex: 'half'`. Only a POST hands its
  // body on.
  const body = message.method === 'POST' ? { body: Readable.toWeb(message), duplex: 'half' } : {}
  return new Request(new URL(message.url!, `http://${message.headers.host}`), {
    method: message.method,
    headers: message.headers as Record<string, string>,
    ...body,
  } as RequestInit)
}

/** Serves the stand-in on the origin of the app itself. */
export function backOffice(): Plugin {
  const serve = (server: ViteDevServer | PreviewServer) => {
    // An unset variable gives 5000 vehicles, but an empty one gives 0, because `??` lets the empty
    // text through.
    const company = new BackOffice(() => sampleCompany(Number(process.env.SAMPLE_VEHICLES ?? 5000)))
    const reply = async (message: IncomingMessage, answer: ServerResponse) => {
      try {
        const response = await company.handle(requestOf(message))
        answer.writeHead(response.status, Object.fromEntries(response.headers))
        answer.end(Buffer.from(await response.arrayBuffer()))
      } catch (error) {
        // A `Broken` error drops the connection silently. Any other error is logged first, and
        // drops it too instead of sending an error status.
        if (!(error instanceof Broken)) console.error(error)
        answer.destroy()
      }
    }
    server.middlewares.use((message: IncomingMessage, answer: ServerResponse, next: () => void) => {
      // If a connection breaks that has served an earlier request, the browser sends the request again by itself. Tests
      // that break one would see two requests.
      answer.setHeader('Connection', 'close')
      if (/^\/(api|control)\//.test(message.url ?? '')) void reply(message, answer)
      else next()
    })
    // Must be taken before the next line replaces it, or the wrapper would call itself.
    const printUrls = server.printUrls.bind(server)
    server.printUrls = () => {
      printUrls()
      console.log(
        `  Sign in as ${sampleUser.name} with the password ${samplePassword}. README.md has more sample users.`,
      )
    }
  }
  return { name: 'back-office', configureServer: serve, configurePreviewServer: serve }
}
