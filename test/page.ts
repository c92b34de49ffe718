import { Quasar } from 'quasar'
import { createApp, type App, type Component } from 'vue'
import { afterEach, beforeEach, vi } from 'vitest'

let app: App | null = null

/** As wide as a tablet; what the tests' page can not do does nothing. */
beforeEach(() => {
  vi.stubGlobal('scrollTo', () => {})
  vi.stubGlobal('scrollBy', () => {})
  vi.stubGlobal('matchMedia', () => Object.assign(new EventTarget(), { matches: true }))
  Element.prototype.scrollIntoView = () => {}
})

/** The page ends. */
export function close() {
  app?.unmount()
  app = null
  document.body.innerHTML = ''
}
afterEach(close)

/** In the place of what was shown before. */
export function show(component: Component) {
  close()
  app = createApp(component).use(Quasar)
  app.mount(document.body.appendChild(document.createElement('div')))
}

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
