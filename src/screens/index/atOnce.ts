import { CallFailed } from '@/server/failures'

/** A browser sends so many calls to a server at once. More would only wait there, and count as silent. */
const callsAtOnce = 6

/** The server or a gateway takes no more calls for now, perhaps because so many have come at once. */
const isTurnedAway = (error: unknown) => error instanceof CallFailed && [429, 503].includes(error.status)

/**
 * Does the work for all items at once. What the server turns away meanwhile is done again at the end, one by one.
 * `failed` decides what any other failure means, and by then that one too.
 */
export async function doAtOnce<Item>(
  items: readonly Item[],
  work: (item: Item) => Promise<unknown>,
  failed: (error: unknown, item: Item) => unknown = error => Promise.reject(error as Error),
) {
  const left = [...items]
  const turnedAway: Item[] = []
  async function doNext() {
    while (left.length) {
      const item = left.shift()!
      try {
        await work(item)
      } catch (error) {
        // A single item was alone already.
        if (items.length > 1 && isTurnedAway(error)) turnedAway.push(item)
        else await failed(error, item)
      }
    }
  }
  await Promise.all(Array.from({ length: callsAtOnce }, doNext))
  for (const item of turnedAway) await work(item).catch((error: unknown) => failed(error, item))
}
