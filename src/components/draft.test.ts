// @vitest-environment jsdom
import { createApp, effectScope, h, nextTick, ref, type App } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { page } from '@/device/page'
import { device, session } from '@/device/stores'
import { UpdateJobWithNewJobId_All } from '@/jobs/ids'
import { useDraft } from './draft'
import { useScreen, type Screen } from './screen'

/**
 * Builds new objects on each call, as a form writes into its nested list, object and set. Between
 * them the fields cover what a draft has to treat in different ways: text, null, a list, an object
 * and a set.
 */
const recorded = () => ({
  name: 'Una',
  signature: null as string | null,
  photos: [] as string[],
  at: '10:00',
  wheel: { depth: '', isWorn: false },
  marks: new Set<string>(),
})

interface Opened {
  app: App
  screen: Screen
  form: ReturnType<typeof recorded>
  draft: ReturnType<typeof useDraft>
}
let opened: Opened[] = []

/** Opens a screen of the current job that shows the record. */
async function open(record: object = {}, position = ''): Promise<Opened> {
  const form = ref<ReturnType<typeof recorded>>()
  let draft!: Opened['draft']
  let screen!: Screen
  const app = createApp({
    setup() {
      // The start reads `draft`, which is only assigned below, so it must not run before `setup`
      // has got past `useDraft`.
      screen = useScreen(
        'job-signatures',
        async () => void (form.value = await draft.restore({ ...recorded(), ...record }, { position, filled: ['at'] })),
      )
      // Called within `setup`, so that unmounting the app also stops the draft's watchers. A visit
      // to "schema" is the one departure that keeps the draft.
      draft = useDraft(screen, 'schema')
      return () => h('div')
    },
  })
  app.mount(document.createElement('div'))
  await vi.waitFor(() => expect(screen.state.value).toBe('shown'))
  const here = { app, screen, form: form.value!, draft }
  opened.push(here)
  return here
}

const kept = async () => (await rows('select field from drafts order by field')).flat()
/**
 * Tries again until exactly these fields are kept. Name them in alphabetical order, as `kept`
 * sorts them.
 */
const areKept = (...fields: string[]) => vi.waitFor(async () => expect(await kept()).toEqual(fields), atOnce)

/** A page that ends takes longer than this, so that what is kept by then is not lost. */
const atOnce = { timeout: 200, interval: 5 }

// Both values go into the draft's key, which `restore` puts together when a screen opens. They
// must be set before that.
beforeEach(() => {
  session.set('currentjobid', 'T_1')
  device.set('userid', '7')
})
afterEach(() => {
  opened.forEach(({ app }) => app.unmount())
  opened = []
})

test('what was entered is there when the page comes back; what was not touched is as the record has it', async () => {
  const { form } = await open()
  const entered = {
    name: `O'Dell "%22"`,
    signature: 'data:',
    photos: ['data:1'],
    wheel: { depth: '4.5', isWorn: true },
    marks: new Set(['name']),
  }
  Object.assign(form, entered)
  // "at" was not entered. It is one of the `filled` fields, which the first write adds to the
  // changed ones.
  await areKept('at', 'marks', 'name', 'photos', 'signature', 'wheel')
  form.photos.push('data:2')
  // Null is kept as a value of its own. If it were left out, the signature entered before would
  // come back.
  form.signature = null
  await vi.waitFor(async () =>
    expect(await rows(`select value from drafts where field = 'photos'`)).toEqual([['["data:1","data:2"]']]),
  )

  // The record now has another name and time, but the draft wins for both: "at" comes back as
  // 10:00, not as 11:30.
  const again = await open({ name: 'Sam', at: '11:30' })
  expect(again.form).toEqual({ ...entered, photos: ['data:1', 'data:2'], signature: null, at: '10:00' })
})

test('it belongs to one fitter, one wheel and one job, whatever the id of that', async () => {
  const { form } = await open({}, 'A1')
  form.name = 'Sam'
  await areKept('at', 'name')
  expect((await open({}, 'B1')).form.name).toBe('Una')
  device.set('userid', '8')
  expect((await open({}, 'A1')).form.name).toBe('Una')
  device.set('userid', '7')

  await rows(`insert into jobs (id) values ('T_1')`)
  // The job T_1 gets the id 50100 while the first form is open. That form still writes with the
  // key it took when it opened, and its changes must be found all the same.
  await UpdateJobWithNewJobId_All('50100', 'T_1')
  form.name = 'Samuel'
  // Each try opens another screen, because a draft is read only when a form is restored.
  await vi.waitFor(async () => expect((await open({}, 'A1')).form.name).toBe('Samuel'))
  const { form: later } = await open({}, 'A1')
  later.name = 'Sam'
  await vi.waitFor(async () => expect((await open({}, 'A1')).form.name).toBe('Sam'))
  session.set('currentjobid', '50101')
  expect((await open({}, 'A1')).form.name).toBe('Una')
})

test('a save forgets it, together with the storing or not at all', async () => {
  const { form, draft } = await open()
  form.name = 'Sam'
  await areKept('at', 'name')
  // The error undoes the whole transaction, so neither the new job nor the deletion of the draft
  // remains.
  await expect(
    draft.save(async tx => {
      await tx.insertInto('jobs').values({ id: '1' }).execute()
      throw new Error('no')
    }),
  ).rejects.toThrow('no')
  expect([await kept(), await rows('select id from jobs')]).toEqual([['at', 'name'], []])

  // The photo comes while the form is being stored, so it is kept after the save.
  form.name = 'Samuel'
  await draft.save(async tx => {
    await tx.insertInto('jobs').values({ id: '1' }).execute()
    form.photos.push('data:')
    // Lets the watcher see the new photo while the save still runs. Its write then has to wait for
    // the save to end.
    await nextTick()
  })
  expect(await kept()).toEqual([])
  // After a save the draft begins anew, so "at" is written again beside the photo. The name is
  // not, because the save has taken it over.
  await areKept('at', 'photos')
})

test('who leaves the screen drops it, but not on the way through another', async () => {
  const { form, screen, app } = await open()
  form.name = 'Sam'
  await screen.relocate('schema')
  app.unmount()
  await areKept('at', 'name')

  const again = await open()
  expect(again.form.name).toBe('Sam')
  again.form.photos.push('data:')
  // This is not the screen given as `through`, so the draft is deleted, after any write that is
  // still waiting.
  await again.screen.relocate('job-main')
  again.app.unmount()
  expect([page.value.screen, await kept()]).toEqual(['job-main', []])
})

test('a part that no longer fits the form is left out and logged; without any the form opens all the same', async () => {
  const { form } = await open()
  Object.assign(form, { name: 'Sam', at: '9:00', wheel: { depth: '4.5', isWorn: true }, photos: ['data:'] })
  await areKept('at', 'name', 'photos', 'wheel')
  // Each part fails in its own way: the depth is a number instead of text, the photos are no valid
  // JSON, and "at" becomes the number 3. Only the name still fits.
  await rows(
    `update drafts set value = case field when 'wheel' then '{"depth":4.5}' when 'photos' then '{' else '3' end where field != 'name'`,
  )
  expect((await open()).form).toEqual({ ...recorded(), name: 'Sam' })
  expect(await rows(`select distinct description, count(*) from log`)).toEqual([['Ignored a part of a draft', 3]])
  // Without the table the reading itself fails, which counts as having no draft.
  await rows('drop table drafts')
  expect((await open()).form).toEqual(recorded())
})

test('after an update the form has what the fitter entered before it, beside fields that are new', async () => {
  const { form } = await open()
  form.wheel = { depth: '4.5', isWorn: true }
  await areKept('at', 'wheel')
  // Stands for a draft from before `isWorn` existed. The depth comes from the draft, and `isWorn`
  // from the record, which says false.
  await rows(`update drafts set value = '{"depth":"4.5"}' where field = 'wheel'`)
  expect((await open()).form.wheel).toEqual({ depth: '4.5', isWorn: false })
})

test('two forms of a screen are kept apart', async () => {
  const { screen, form } = await open()
  // There is no component around this call, so it needs a scope of its own in which `useDraft` can
  // register its clean-up.
  const notes = effectScope().run(() => useDraft(screen))!
  const typed = await notes.restore({ notes: '' })
  typed.notes = 'Gate B'
  form.name = 'Sam'
  await areKept('at', 'name', 'notes')
  // Both drafts have the same key, and a save deletes only the fields of its own form. So "notes"
  // goes, and "at" and "name" stay.
  await notes.save(async () => {})
  expect(await kept()).toEqual(['at', 'name'])
  expect((await open()).form.name).toBe('Sam')
})
