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
 * Fits a value of the draft into the form. Fields that an earlier version of the app did not keep stay as the form has
 * them.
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
  /** The wheel position, if the form is about one wheel. */
  position?: string
  /**
   * Fields that the screen fills in by itself, differently each time. They are kept from the first change on, so that
   * they come back as they stood beside what the fitter has entered.
   */
  filled?: readonly (keyof Form & string)[]
  /** The fields that are kept. Left out, all are. */
  only?: readonly (keyof Form & string)[]
}

/**
 * Keeps what the fitter enters on a form until he saves it or leaves the screen. If the page ends before that, the form
 * comes back when the screen opens again for the same job. The draft also outlasts a visit to the screen `through`. A
 * screen can have several drafts if their fields have different names.
 */
export function useDraft(screen: Screen, through?: ScreenName) {
  let key: DraftKey | null = null
  let form: Fields = {}
  let always: readonly string[] = []
  let isBegun = false
  /**
   * The fields that have changed since the last write. Only these are written, so that an image is not written again
   * with each letter beside it.
   */
  const touched = new Set<string>()
  let watchers = effectScope(true)
  let willWrite = false
  let last: Promise<unknown> = Promise.resolve()

  /**
   * Runs writes and saves one after the other. A write that overlapped a save would bring back the draft that the save
   * forgets.
   */
  function inTurn<T>(work: (key: DraftKey) => Promise<T>): Promise<T> {
    const done = last.then(() => work(key!))
    last = done.catch(() => {})
    return done
  }

  /** Hands over the changed fields. If the work fails, they count as changed again. */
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
   * Writes each change at once, as the page can end at any moment. Changes during a write go together with the next
   * one.
   */
  function touch(field: string) {
    touched.add(field)
    if (willWrite) return
    willWrite = true
    // A failure is in the log already, and the next change tries again.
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
    /** Forgets the draft. Call it when a dialog with a form closes. Leaving the screen does it too. */
    forget,

    /**
     * Gives the form with its draft laid over it, and keeps its changes from then on. Its fields hold what JSON can
     * hold, or sets.
     */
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

    /** Stores the form and forgets its draft in one transaction. */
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
