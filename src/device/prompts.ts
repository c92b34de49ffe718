import { shallowReactive } from 'vue'

/** Of a question, where it has more than "Yes" and "No". */
export interface Look {
  yes?: string
  no?: string
  /** The dialog is `modal_areyousure_` and this; its text and buttons are named after it too. */
  name?: string
  /** What the names of the buttons end with, where that is not "yes" and "no". */
  endings?: { yes: string; no: string }
  /** On its Yes. */
  icon?: string
  /** Yes deletes. */
  deletes?: boolean
}

/** What the app asks of the person, and what comes back. */
interface Kinds {
  /** A text of two parts, with a blank line between, begins in bold. */
  alert: { asks: { text: string; icon?: string }; answer: void }
  question: { asks: Look & { text: string; yes: string; no: string }; answer: boolean }
  photo: { asks: { source: 'Camera' | 'Gallery' }; answer: string | null }
  scan: { asks: object; answer: string }
}
export type Kind = keyof Kinds

export type Prompt<K extends Kind = Kind> = {
  [P in K]: {
    kind: P
    id: number
    answer: (value: Kinds[P]['answer']) => void
    answered: Promise<Kinds[P]['answer']>
  } & Kinds[P]['asks']
}[K]

let last = 0

/** In the order in which they were asked; the first is on the screen. */
export const prompts = shallowReactive<Prompt[]>([])

export function ask<K extends Kind>(kind: K, asks: Kinds[K]['asks']): Promise<Kinds[K]['answer']> {
  let resolve!: (value: Kinds[K]['answer']) => void
  const promise = new Promise<Kinds[K]['answer']>(settle => (resolve = settle))
  const prompt = {
    ...asks,
    kind,
    id: ++last,
    answered: promise,
    answer(value: Kinds[K]['answer']) {
      const place = prompts.indexOf(prompt)
      if (place >= 0) prompts.splice(place, 1)
      resolve(value)
    },
  } as unknown as Prompt
  prompts.push(prompt)
  return promise
}

/** A text that is already waiting to be read is not shown twice. */
export function alert(text: string, icon?: string): Promise<void> {
  const same = prompts.find(prompt => prompt.kind === 'alert' && prompt.text === text)
  return same ? (same.answered as Promise<void>) : ask('alert', { text, icon })
}
