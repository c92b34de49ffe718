import { alertFailure } from '@/database/log'
import { CallFailed } from '@/server/failures'
import { stockFailureText } from '@/server/stock'

/** A container of a depot, as the fitter has typed or scanned it. */
export interface Place {
  depot: string
  container: string
}

/** Shows the fitter the warehouse's own reason, where it refused, and throws. */
export function showRefusal(error: unknown): never {
  throw error instanceof CallFailed ? alertFailure(stockFailureText(error), error) : error
}

/** Asks the warehouse about a container. Gives the answer, and the name that the warehouse has for the container. */
export async function askAboutContainer<Answer>(
  { depot, container }: Place,
  ask: (name: string, depotId: string) => Promise<Answer>,
) {
  if (!depot) throw alertFailure('Depot ID Must be Provided')
  const name = container.trim().replace('BIN:', '').toUpperCase()
  if (!name) throw alertFailure('Container Code Must be Provided')
  return { name, answer: await ask(name, depot).catch(showRefusal) }
}
