import { Refusal, type Asked, type Endpoint } from './backOffice.ts'

export const sampleUser = { name: 'sam.hartley', password: 'tyres' }

/** The middle part of a token tells who holds it. */
export const sampleToken = `sample.${btoa(JSON.stringify({ userId: 1 }))}.token`

const held = ({ query, body }: Asked) => query.token ?? (body as { token?: string } | null)?.token

function signedIn(endpoint: Endpoint): Endpoint {
  return asked => {
    if (held(asked) !== sampleToken) throw new Refusal(401, 'Invalid token')
    return endpoint(asked)
  }
}

/** The endpoints by path, over sample data as new. */
export const sampleCompany = (): Record<string, Endpoint> => ({
  '/TabletAPI/SignalHeartbeat': signedIn(() => true),
})
