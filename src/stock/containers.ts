import { told } from '@/database/log'
import { CallFailed } from '@/server/failures'
import { stockFailureText } from '@/server/stock'

/** A container of a depot, as the fitter gives it. */
export interface Place {
  depot: string
  container: string
}

/** The fitter reads what the warehouse says of it. */
export function toldByWarehouse(error: unknown): never {
  throw error instanceof CallFailed ? told(stockFailureText(error), error) : error
}

/** Asks the warehouse of the container. Gives its name there too. */
export async function askOfContainer<Answer>(
  { depot, container }: Place,
  ask: (name: string, depotId: string) => Promise<Answer>,
) {
  if (!depot) throw told('Depot ID Must be Provided')
  const name = container.trim().replace('BIN:', '').toUpperCase()
  if (!name) throw told('Container Code Must be Provided')
  return { name, answer: await ask(name, depot).catch(toldByWarehouse) }
}
