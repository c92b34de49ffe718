import { Quasar } from 'quasar'
import { createApp, type App, type Component } from 'vue'
import { afterEach, beforeEach, vi } from 'vitest'

let app: App | null = null

// The page of the tests has no layout. It counts as wide as a tablet, and scrolling does nothing.
beforeEach(() => {
  vi.stubGlobal('scrollTo', () => {})
  vi.stubGlobal('scrollBy', () => {})
  vi.stubGlobal('matchMedia', () => Object.assign(new EventTarget(), { matches: true }))
  Element.prototype.scrollIntoView = () => {}
})

/** Ends the page, as closing its window does. */
export function close() {
  app?.unmount()
  app = null
  document.body.innerHTML = ''
}
afterEach(close)

/** Shows the component on a new page. */
export function show(component: Component) {
  close()
  app = createApp(component).use(Quasar)
  app.mount(document.body.appendChild(document.createElement('div')))
}

/** Waits until the look throws no error any more. */
export const soon = <T>(look: () => T | Promise<T>) => vi.waitFor(look)
export const found = <Kind extends HTMLElement = HTMLElement>(selector: string) =>
  soon(() => {
    const element = document.querySelector<Kind>(selector)
    if (!element) throw new Error(selector)
    return element
  })
export const press = async (selector: string) => (await found(`${selector}:not([disabled])`)).click()

export function type(field: HTMLInputElement | HTMLTextAreaElement, text: string) {
  field.value = text
  field.dispatchEvent(new Event('input'))
}
