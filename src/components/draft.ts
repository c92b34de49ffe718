import { onScopeDispose, reactive, watch } from 'vue'
import { transaction, type Queries } from '@/database/connection'
import { CreateLogEntry, message } from '@/database/log'
import type { ScreenName } from '@/device/page'
import { device, session } from '@/device/stores'
import { deleteDraft, readDraft, writeDraft, type DraftField, type DraftKey } from '@/jobs/drafts'
import type { Screen } from './screen'

/** From a change to its writing. */
const moment = 400

type Fields = Record<string, unknown>

const textOf = (value: unknown) => JSON.stringify(value instanceof Set ? [...(value as Set<unknown>)] : (value ?? null))
const textsOf = (form: Fields): DraftField[] => Object.entries(form).map(([field, value]) => [field, textOf(value)])

const kindOf = (value: unknown) => (Array.isArray(value) ? 'list' : typeof value)

/** Whether a value can stand where the form has the other. Nothing can stand anywhere. */
function fits(value: unknown, present: unknown): boolean {
  if (value === null || (present ?? null) === null) return true
  if (kindOf(value) !== kindOf(present)) return false
  return kindOf(present) !== 'object'
    || Object.entries(present as Fields).every(([field, inner]) => field in (value as Fields) && fits((value as Fields)[field], inner))
}

function lay(form: Fields, [field, text]: DraftField) {
  const value: unknown = JSON.parse(text)
  const present = form[field]
  const isSet = present instanceof Set
  if (!(field in form) || !fits(value, isSet ? [] : present)) throw new Error(`${field} is no longer what it was`)
  form[field] = isSet ? new Set(value as unknown[]) : value
}

/**
 * Keeps what the fitter enters on a form until he saves it or leaves the screen. Where the page ends before that, the form is as he left it
 * when the screen opens again for the same job. On the way to `through` and back it stays too.
 */
export function useDraft(screen: Screen, through?: ScreenName) {
  let key: DraftKey | null = null
  let fields = (): DraftField[] => []
  /** What the database gives back: the stored record, and over it the draft. */
  let kept = new Map<string, string>()
  let isBegun = false
  let always: readonly string[] = []
  let stopWatching = () => {}
  let timer: ReturnType<typeof setTimeout> | undefined
  let last: Promise<unknown> = Promise.resolve()

  /** A save comes after the writes before it, and those after it see what it has stored. */
  function inTurn<T>(work: (key: DraftKey) => Promise<T>): Promise<T> {
    const done = last.then(() => work(key!))
    last = done.catch(() => {})
    return done
  }

  function write() {
    clearTimeout(timer)
    timer = undefined
    void inTurn(async key => {
      const isChanged = ([field, text]: DraftField) => kept.get(field) !== text
      const present = fields()
      if (!present.some(isChanged)) return
      const written = present.filter(field => isChanged(field) || (!isBegun && always.includes(field[0])))
      await writeDraft(key, written)
      isBegun = true
      for (const [field, text] of written) kept.set(field, text)
    }).catch(() => {})
  }

  /** The page may not come back. */
  function writeAtOnce() {
    if (timer !== undefined) write()
  }

  function end() {
    stopWatching()
    clearTimeout(timer)
    timer = undefined
  }

  const onHidden = () => {
    if (document.visibilityState === 'hidden') writeAtOnce()
  }
  document.addEventListener('visibilitychange', onHidden)
  addEventListener('pagehide', writeAtOnce)
  onScopeDispose(() => {
    document.removeEventListener('visibilitychange', onHidden)
    removeEventListener('pagehide', writeAtOnce)
    writeAtOnce()
    end()
  })

  screen.partings.push(async to => {
    if (!key || to === through) return
    end()
    await inTurn(deleteDraft).catch(() => {})
  })

  return {
    /**
     * Gives the form as it was left, where it was. It holds what JSON can hold, and sets. What the screen fills in by itself,
     * otherwise each time, stands in `filled`: it stays with what the fitter has entered.
     */
    async restore<Form extends object>(form: Form, { position = '', filled = [] }: { position?: string; filled?: readonly (keyof Form & string)[] } = {}) {
      end()
      key = { jobid: session.get('currentjobid') ?? '', userid: device.get('userid') ?? '', screen: screen.name, position }
      const shown = reactive(form)
      fields = () => textsOf(shown as Fields)
      kept = new Map(fields())
      always = filled
      const draft = await readDraft(key).catch(() => [])
      isBegun = draft.length > 0
      for (const field of draft) {
        try {
          lay(shown as Fields, field)
          kept.set(...field)
        } catch (error) {
          void CreateLogEntry({ file: screen.name, location: 'draft', description: 'Ignored a part of a draft', details: message(error), code: 100 })
        }
      }
      stopWatching = watch(shown, () => (timer ??= setTimeout(write, moment)), { deep: true })
      return shown
    },

    /** Stores the form, and with it forgets the draft. */
    save: <T>(store: (tx: Queries) => Promise<T>): Promise<T> =>
      inTurn(async key => {
        const stored = fields()
        const answer = await transaction(async tx => {
          const answer = await store(tx)
          await deleteDraft(key, tx)
          return answer
        })
        kept = new Map(stored)
        isBegun = false
        return answer
      }),
  }
}
