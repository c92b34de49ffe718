/** On a slow device a worker takes its time to begin. */
const patience = 5000

/**
 * The browser keeps a new version of the app back until all its windows are closed, and a phone may not close one for days. Where nothing is
 * open that could be lost, it starts here. Looks for the next one too, which the browser only does as a page opens.
 */
export async function takeNewVersion() {
  const workers = navigator.serviceWorker as ServiceWorkerContainer | undefined
  const registration = await workers?.getRegistration().catch(() => undefined)
  void registration?.update().catch(() => {})
  // The very first one begins by itself.
  if (!registration?.waiting || !registration.active) return
  const hasBegun = new Promise<boolean>(begun => {
    workers!.addEventListener('controllerchange', () => begun(true), { once: true })
    setTimeout(begun, patience, false)
  })
  registration.waiting.postMessage({ type: 'SKIP_WAITING' })
  if (!(await hasBegun)) return
  location.reload()
  // Nothing goes on in the page that ends.
  await new Promise(() => {})
}
