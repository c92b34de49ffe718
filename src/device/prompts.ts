import { shallowReactive } from 'vue'

/** How a question looks, where it has more than "Yes" and "No". */
export interface Look {
  yes?: string
  no?: string
  /** Ends the id of the dialog, which begins with `modal_areyousure_`, and those of its text and buttons. */
  name?: string
  /** The ends of the buttons' ids, if not "yes" and "no". */
  endings?: { yes: string; no: string }
  /** The sign on the Yes button. */
  icon?: string
  /** Yes deletes something, so the button is red. */
  deletes?: boolean
}

/** What is asked in each kind of prompt, and what its answer is. */
interface Kinds {
  /** Where the text has a blank line, the part before it is shown in bold. */
  alert: { asks: { text: string; icon?: string }; answer: void }
  question: { asks: Look & { text: string; yes: string; no: string }; answer: boolean }
  photo: { asks: { source: 'Camera' | 'Gallery' }; answer: string | null }
  scan: { asks: object; answer: string }
}
type Kind = keyof Kinds

export type Prompt<K extends Kind = Kind> = {
  [P in K]: {
    kind: P
    id: number
    answer: (value: Kinds[P]['answer']) => void
    answered: Promise<Kinds[P]['answer']>
  } & Kinds[P]['asks']
}[K]

let lastId = 0

/** Questions that wait for their answer. The first is on the screen. */
export const prompts = shallowReactive<Prompt[]>([])

export function ask<K extends Kind>(kind: K, asks: Kinds[K]['asks']): Promise<Kinds[K]['answer']> {
  let resolve!: (value: Kinds[K]['answer']) => void
  const promise = new Promise<Kinds[K]['answer']>(settle => (resolve = settle))
  const prompt = {
    ...asks,
    kind,
    id: ++lastId,
    answered: promise,
    answer(value: Kinds[K]['answer']) {
      const index = prompts.indexOf(prompt)
      if (index >= 0) prompts.splice(index, 1)
      resolve(value)
    },
  } as unknown as Prompt
  prompts.push(prompt)
  return promise
}

/** Resolves once the person has read the text. The same text is not shown twice at a time. */
export function alert(text: string, icon?: string): Promise<void> {
  const shown = prompts.find(prompt => prompt.kind === 'alert' && prompt.text === text)
  return shown ? (shown.answered as Promise<void>) : ask('alert', { text, icon })
}
