import { shallowRef } from 'vue'
import { useEngine } from './connection'
import type { Answer } from './engine'
import type { Statement } from './worker'

/** Another window has the database open, and only one page can use the file at a time. */
export class OpenElsewhere extends Error {}

/** The browser allows no storage here, as some do in a private window. */
export class NoStorage extends Error {}

/** The browser is too old to keep files for the app, or the page did not come over HTTPS. */
export class UnfitBrowser extends Error {}

function isFit() {
  const { storage, locks } = navigator as Partial<Navigator>
  return storage?.getDirectory !== undefined && locks !== undefined
}

/**
 * The browser has deleted the files of the open database. One does so after some minutes with a private window in the
 * background.
 */
export const isStorageLost = shallowRef(false)

async function checkStorage() {
  try {
    const root = await navigator.storage.getDirectory()
    const appFolder = await root.getDirectoryHandle('brenlow')
    const databaseFolder = await appFolder.getDirectoryHandle('.opaque')
    const firstFile = await databaseFolder.keys().next()
    isStorageLost.value = firstFile.done === true
  } catch (error) {
    isStorageLost.value = (error as Error).name === 'NotFoundError'
  }
}

/**
 * A statement has failed for want of space within the last minutes. Others that need little can succeed in between, so
 * their success does not say that there is space again.
 */
export const isStorageFull = shallowRef(false)

const fullFor = 5 * 60_000
let spaceExpected: ReturnType<typeof setTimeout> | undefined

/**
 * Where the browser refuses to write, SQLite only knows of a fault of the disk. It says the same where the browser has
 * closed the file. New files the browser refuses in its own words.
 */
function noticeFullStorage({ message }: Error) {
  if (!/disk I\/O error|disk is full|quota/i.test(message)) return
  isStorageFull.value = true
  clearTimeout(spaceExpected)
  spaceExpected = setTimeout(() => (isStorageFull.value = false), fullFor)
}

/** So long a page that was just left can take to let go of the files on a slow device. */
const longestWait = 10_000

/** The lock ends with the page, so the callback never settles. */
const takeLock = () =>
  new Promise<void>((taken, failed) => {
    navigator.locks
      .request('brenlow database', { signal: AbortSignal.timeout(longestWait) }, () => {
        taken()
        return new Promise(() => {})
      })
      .catch(() => failed(new OpenElsewhere()))
  })

const databaseWorker = () => new Worker(new URL('./worker.ts', import.meta.url), { type: 'module' })

function channelTo(worker: Worker) {
  const waiting = new Map<number, { resolve: (answer: Answer) => void; reject: (error: Error) => void }>()
  let lastId = 0
  worker.onmessage = ({
    data: { id, answer, error },
  }: MessageEvent<{ id: number; answer: Answer; error?: string }>) => {
    const statement = waiting.get(id)
    waiting.delete(id)
    if (error === undefined) statement?.resolve(answer)
    else statement?.reject(new Error(error))
  }
  worker.onerror = ({ message }) => {
    for (const { reject } of waiting.values()) reject(new Error(message || 'The database could not be started'))
    waiting.clear()
  }
  return (sql: string, parameters: readonly unknown[], inside = false) =>
    new Promise<Answer>((resolve, reject) => {
      waiting.set(++lastId, { resolve, reject })
      worker.postMessage({ id: lastId, sql, parameters, inside } satisfies Statement)
    })
}

let lock: Promise<void> | null = null

/**
 * Tries until the worker can open the files: after a reload the previous page can keep them for some seconds. Each
 * attempt has a new worker, since one that failed keeps the files that it did get.
 */
async function startWorker(newWorker: () => Worker) {
  const started = Date.now()
  for (;;) {
    const worker = newWorker()
    const run = channelTo(worker)
    try {
      await run('select 1', [])
      return run
    } catch (error) {
      noticeFullStorage(error as Error)
      worker.terminate()
      if (Date.now() - started > longestWait) throw error
    }
    await new Promise(resolve => setTimeout(resolve, 100))
  }
}

async function openEngine(newWorker: () => Worker) {
  await navigator.storage.getDirectory().catch((error: unknown) => {
    throw new NoStorage('', { cause: error })
  })
  const run = await startWorker(newWorker)
  useEngine({
    run: (...statement) =>
      run(...statement).catch((error: Error) => {
        noticeFullStorage(error)
        void checkStorage()
        throw error
      }),
  })
  // Otherwise the browser may delete the data when the device runs out of space. Nothing waits for the answer, as some
  // browsers ask the person.
  void navigator.storage.persist().catch(() => {})
}

let opening: Promise<void> | null = null

/** Can be called again after a failure. Once open, the database stays open. */
export async function openDatabase(worker = databaseWorker) {
  if (!isFit()) throw new UnfitBrowser()
  await (lock ??= takeLock().catch(error => {
    lock = null
    throw error
  }))
  await (opening ??= openEngine(worker).catch(error => {
    opening = null
    throw error
  }))
}
