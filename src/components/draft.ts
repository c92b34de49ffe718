import { effectScope, onScopeDispose, reactive, watch } from 'vue'
import { transaction, type Queries } from '@/database/connection'
import { CreateLogEntry, message } from '@/database/log'
import type { ScreenName } from '@/device/page'
import { device } from '@/device/stores'
import { currentJob } from '@/jobs/currentJob'
import { deleteDraft, readDraft, writeDraft, type DraftField, type DraftKey } from '@/jobs/drafts'
import type { Screen } from './screen'

type Fields = Record<string, unknown>

const textOf = (value: unknown) => JSON.stringify(value instanceof Set ? [...(value as Set<unknown>)] : (value ?? null))
const kindOf = (value: unknown) => (Array.isArray(value) ? 'list' : typeof value)

/**
 * The value, to stand where the form has the other. What an earlier version of the app did not keep is as the form has
 * it.
 */
function fitted(value: unknown, present: unknown): unknown {
  if (value === null || (present ?? null) === null) return value
  if (kindOf(value) !== kindOf(present)) throw new Error(`A ${kindOf(value)} can't stand for a ${kindOf(present)}`)
  if (kindOf(present) !== 'object') return value
  const entered = Object.entries(value as Fields).map(([field, inner]) => [
    field,
    fitted(inner, (present as Fields)[field]),
  ])
  return { ...(present as Fields), ...Object.fromEntries(entered) }
}

function lay(form: Fields, [field, text]: DraftField) {
  const present = form[field]
  const value = fitted(JSON.parse(text), present instanceof Set ? [] : present)
  form[field] = present instanceof Set ? new Set(value as unknown[]) : value
}

interface Restoring<Form> {
  /** Of a wheel. */
  position?: string
  /**
   * What the screen fills in by itself, otherwise each time: it stays as it stood beside what the fitter has entered.
   */
  filled?: readonly (keyof Form & string)[]
  /** The fields that are kept; all where it is left out. */
  only?: readonly (keyof Form & string)[]
}

/**
 * Keeps what the fitter enters on a form until he saves it or leaves the screen. Where the page ends before that, the
 * form is as he left it when the screen opens again for the same job. On the way to `through` and back it stays too. A
 * screen can have several, of fields with different names.
 */
export function useDraft(screen: Screen, through?: ScreenName) {
  let key: DraftKey | null = null
  let form: Fields = {}
  let always: readonly string[] = []
  let isBegun = false
  /** Since they were last written: an image is written once, not with each letter beside it. */
  const touched = new Set<string>()
  let watchers = effectScope(true)
  let willWrite = false
  let last: Promise<unknown> = Promise.resolve()

  /** A save comes after the writes before it, and those after it write only what has changed since. */
  function inTurn<T>(work: (key: DraftKey) => Promise<T>): Promise<T> {
    const done = last.then(() => work(key!))
    last = done.catch(() => {})
    return done
  }

  /** What it could not do with the fields that were touched is still to be done. */
  async function withTouched<T>(work: (fields: string[]) => Promise<T>): Promise<T> {
    const fields = [...touched]
    touched.clear()
    try {
      return await work(fields)
    } catch (error) {
      for (const field of fields) touched.add(field)
      throw error
    }
  }

  const write = (key: DraftKey) =>
    withTouched(async fields => {
      willWrite = false
      if (!fields.length) return
      const written = new Set(isBegun ? fields : [...fields, ...always])
      await writeDraft(
        key,
        [...written].map(field => [field, textOf(form[field])]),
      )
      isBegun = true
    })

  /**
   * The page can end with the next letter: each is written at once, or together with others after the write that is
   * under way.
   */
  function touch(field: string) {
    touched.add(field)
    if (willWrite) return
    willWrite = true
    // The log knows of a failure, and the next change tries again.
    void inTurn(write).catch(() => {})
  }

  onScopeDispose(() => {
    screen.partings.splice(screen.partings.indexOf(part), 1)
    watchers.stop()
  })

  async function forget() {
    if (!key) return
    watchers.stop()
    await inTurn(key => deleteDraft(key, Object.keys(form))).catch(() => {})
  }

  const part = async (to: ScreenName) => to === through || forget()
  screen.partings.push(part)

  return {
    /** For a dialog that is closed. Who leaves the screen forgets its drafts by that. */
    forget,

    /** Gives the form as it was left, where it was. Its fields hold what JSON can hold, or sets. */
    async restore<Form extends object>(read: Form, { position = '', filled = [], only }: Restoring<Form> = {}) {
      watchers.stop()
      key = { jobid: currentJob().id ?? '', userid: device.get('userid') ?? '', screen: screen.name, position }
      always = filled
      const shown = reactive(read)
      form = shown as Fields
      const draft = await readDraft(key, Object.keys(form)).catch(() => [])
      isBegun = draft.length > 0
      for (const field of draft) {
        try {
          lay(form, field)
        } catch (error) {
          void CreateLogEntry({
            file: screen.name,
            location: 'draft',
            description: 'Ignored a part of a draft',
            details: `${field[0]}: ${message(error)}`,
            code: 100,
          })
        }
      }
      watchers = effectScope(true)
      watchers.run(() => {
        for (const field of only ?? Object.keys(form))
          watch(
            () => form[field],
            () => touch(field),
            { deep: true },
          )
      })
      return shown
    },

    /** Stores the form, and with it forgets the draft. */
    save: <T>(store: (tx: Queries) => Promise<T>): Promise<T> =>
      inTurn(key =>
        withTouched(async () => {
          const answer = await transaction(async tx => {
            const answer = await store(tx)
            await deleteDraft(key, Object.keys(form), tx)
            return answer
          })
          isBegun = false
          return answer
        }),
      ),
  }
}
