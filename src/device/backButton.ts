let handlePress = () => {}

/** Says what the device's own back button does from now on. */
export function onBackButton(handler: () => void) {
  handlePress = handler
}

/** So often in a row the button can be pressed before it leaves the app. */
const mostEntries = 10

/** Each entry of the history knows how many lie below it, after a reload too. */
const entriesBelow = () => Number(history.state ?? 0)

/**
 * The app has no addresses to go back to, so it adds entries to the history only to notice the button. The browser
 * skips entries that were made without a touch: each touch adds one.
 */
export function watchBackButton() {
  let below = entriesBelow()
  // Otherwise the browser scrolls the page to where it stood when the entry was made, which is its top if a dialog was
  // open.
  history.scrollRestoration = 'manual'
  addEventListener(
    'click',
    ({ isTrusted }) => {
      if (isTrusted && below < mostEntries) history.pushState(++below, '')
    },
    { capture: true },
  )
  addEventListener('popstate', () => {
    const isBack = entriesBelow() < below
    below = entriesBelow()
    if (isBack) handlePress()
  })
}
