let pressed = () => {}

/** What the device's own back button does from now on. */
export function onBackButton(handler: () => void) {
  pressed = handler
}

/** The app has no addresses to go back to: one entry of the history is kept to notice the button. */
export function watchBackButton() {
  history.pushState(null, '')
  addEventListener('popstate', () => {
    history.pushState(null, '')
    pressed()
  })
}
