/** So long the new version can take to start on a slow device. */
const longestStart = 5000

const workers = () => navigator.serviceWorker as ServiceWorkerContainer | undefined

/**
 * Keeps the app on the device, so that it opens without a signal. All its parts are downloaded again for this: call it
 * once there is a screen to show, which would otherwise come later.
 */
export function keepAppOffline() {
  if (import.meta.env.PROD)
    void workers()
      ?.register(`${import.meta.env.BASE_URL}sw.js`)
      .catch(() => {})
}

/** The version that this page is of. */
let ownVersion: ServiceWorker | null = null
const noteOwnVersion = () => void (ownVersion ??= workers()?.controller ?? null)

/** Call it as the page begins: another window can start a new version at any time, and this page stays as it is. */
export function watchVersion() {
  noteOwnVersion()
  // The very first page has no version until now.
  workers()?.addEventListener('controllerchange', noteOwnVersion)
}

const isOutdated = () => ownVersion !== null && workers()!.controller !== ownVersion

/** Starts the version that waits. Gives whether it has begun. */
async function startNext({ waiting, active }: ServiceWorkerRegistration) {
  // The very first version starts by itself.
  if (!waiting || !active) return false
  const hasBegun = new Promise<boolean>(resolve => {
    workers()!.addEventListener('controllerchange', () => resolve(true), { once: true })
    setTimeout(resolve, longestStart, false)
  })
  waiting.postMessage({ type: 'SKIP_WAITING' })
  return hasBegun
}

/** Resolves once the newest version waits for its start, or can't be had. */
async function download(registration: ServiceWorkerRegistration) {
  await registration.update().catch(() => {})
  const { installing } = registration
  if (installing) await new Promise(ended => installing.addEventListener('statechange', ended, { once: true }))
}

/**
 * Starts a new version of the app if one is waiting, and looks for the next, which can be waited for so many
 * milliseconds. The browser would start it only once all windows are closed, which a phone may not do for days. Call it
 * only where no work is open: the page reloads.
 */
export async function takeNewVersion(longestDownload = 0) {
  const registration = await workers()
    ?.getRegistration()
    .catch(() => undefined)
  if (!registration) return
  await Promise.race([download(registration), new Promise(passed => setTimeout(passed, longestDownload))])
  if (!isOutdated() && !(await startNext(registration))) return
  location.reload()
  // The page is about to reload: the caller must not go on.
  await new Promise(() => {})
}
