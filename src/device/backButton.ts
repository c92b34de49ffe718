let pressed = () => {}

/** What the device's own back button does from now on. */
export function onBackButton(handler: () => void) {
  pressed = handler
}

/** So often in a row the button stays in the app without a touch between. */
const most = 10

/** How many entries of the history lie below the one that is shown; a reload keeps them. */
const entriesBelow = () => Number(history.state ?? 0)

/**
 * The app has no addresses to go back to: entries of the history are kept to notice the button. The browser passes over those
 * that were made without a touch, so each touch makes one.
 */
export function watchBackButton() {
  let below = entriesBelow()
  // Else the page jumps to where it stood when the touch made the entry: at its top, while a dialog lay over it.
  history.scrollRestoration = 'manual'
  addEventListener(
    'click',
    ({ isTrusted }) => {
      if (isTrusted && below < most) history.pushState(++below, '')
    },
    { capture: true },
  )
  addEventListener('popstate', () => {
    const isBack = entriesBelow() < below
    below = entriesBelow()
    if (isBack) pressed()
  })
}
