/**
 * Hands errors that no code has caught to one collector, with their stack and the id last set.
 * Until a collector is there, they are dropped.
 */
interface CrashReport {
  message: string
  trace: string
  userId: string
}

let collect: ((report: CrashReport) => void) | null = null
let userId = ''

const report = (error: unknown) => {
  const { message, stack } = error instanceof Error ? error : new Error(String(error))
  collect?.({ message, trace: stack ?? '', userId })
}

/** From now on the collector gets every error that no code has caught. */
export async function switchOn(collector: (report: CrashReport) => void) {
  // The listeners are added once; a later call only replaces the collector, so no error is
  // reported twice.
  if (!collect) {
    addEventListener('error', event => report(event.error ?? event.message))
    addEventListener('unhandledrejection', event => report(event.reason))
  }
  collect = collector
}

export async function setUserId(id: string) {
  userId = id
}
