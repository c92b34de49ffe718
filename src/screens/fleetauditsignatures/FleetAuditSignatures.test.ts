// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { setCompany } from '~test/fitter'
import { found, press, show, type } from '~test/page'
import { page } from '@/device/page'
import { prompts } from '@/device/prompts'
import { session } from '@/device/stores'
import FleetAuditSignatures from './FleetAuditSignatures.vue'

// There is nothing to draw on: a press signs.
vi.mock('@/components/SignaturePad.vue', async () => {
  // vi.mock is moved above the imports, so the factory has to import vue itself instead of using a
  // name from the top of the file.
  const { h } = await import('vue')
  return {
    default: {
      props: ['modelValue', 'missing'],
      emits: ['update:modelValue'],
      // The button's text is the warning that the page passes in, which lets a test read whether
      // the signature is marked as missing.
      render(this: { $emit: (event: string, image: string) => void; missing?: string }) {
        return h('button', { id: 'pad', onClick: () => this.$emit('update:modelValue', 'data:signed') }, this.missing)
      },
    },
  }
})

const find = (selector: string) => document.querySelector<HTMLElement>(selector)
/**
 * Null means that the field is not on the page, which is different from an empty field. The test
 * of a company without further recipients relies on this.
 */
const valueOf = (name: string) => find(`#input_${name}`) && (find(`#input_${name}`) as HTMLInputElement).value
const marked = () => [...document.querySelectorAll('.field.missing')].map(({ id }) => id.replace('div_', ''))
/**
 * Reads the stored row as it is, still encoded. The time of signing is reduced to whether there is
 * one, and the order of the columns matters to the slice in the last test.
 */
const audit = async () =>
  (
    await rows(`select starteddate, completeddate, totalminutesworked, fittername, fittersignatureimage, additionalEmailDestination,
  signaturestimestamp is not null, status, synced, lastmodifieddate from jobs where id = '7'`)
  )[0]
/**
 * Without a zone the text is read as local time, as are the values of the page's time fields.
 */
const at = (time: string) => new Date(`2026-12-23T${time}`).getTime()

/**
 * Focus and blur surround the typing, so that whatever the page does on entering or leaving a
 * field happens as it would for a user.
 */
function enter(name: string, text: string) {
  const input = find(`#input_${name}`) as HTMLInputElement
  input.focus()
  type(input, text)
  input.blur()
}

/**
 * Until a matching prompt is there, reading its answer throws, and that makes waitFor try again.
 * Prompts without a text are passed over.
 */
const answer = (text: string, yes?: boolean) =>
  vi.waitFor(() => {
    const prompt = prompts.find(prompt => 'text' in prompt && prompt.text.includes(text))
    ;(prompt!.answer as (answer?: boolean) => void)(yes)
  })

async function open() {
  show(FleetAuditSignatures)
  await found('#all.shown')
}

// Only Date is faked; timers stay real, or the waits in these tests would hang. At 12:00:30 the
// page proposes 12:00 as the end, which with a start at 09:30 gives 150 minutes.
beforeEach(async () => {
  vi.useFakeTimers({ now: at('12:00:30'), toFake: ['Date'] })
  page.value = { screen: 'fleetauditsignatures', visit: 1 }
  session.set('currentjobid', '7')
  session.set('username', 'Sam')
  setCompany({ EnableAdditionalEmailDestinations: true })
  await rows(
    `insert into jobs (id, jobtypeid, status, synced, lastmodifieddate, starteddate) values ('7', 4, 9, 'true', 5, ?)`,
    at('09:30'),
  )
})
afterEach(() => void vi.useRealTimers())

test('an audit is signed off: what is missing or can not be is marked, what was entered outlives the page, and a failed save can be tried again', async () => {
  await open()
  expect([valueOf('completedtime'), valueOf('totalminutesworked'), valueOf('fittersname')]).toEqual([
    '2026-12-23T12:00',
    '150',
    'Sam',
  ])
  // A single space counts as empty, and an address without an at sign as wrong, so both fields are
  // marked along with the missing signature.
  enter('fittersname', ' ')
  enter('additionalemail', 'yard.example')
  await press('#button_save')
  await answer('Not all mandatory fields have been entered')
  await vi.waitFor(() =>
    expect([marked(), find('#pad')!.textContent]).toEqual([['fittersname', 'additionalemail'], 'Must be Completed']),
  )

  enter('fittersname', `Una O'Dell`)
  enter('additionalemail', 'yard@example')
  await press('#pad')
  await vi.waitFor(() => expect(find('#pad')!.textContent).toBe(''))
  // 12:01 is half a minute after the faked now. Work can't end in the future, and both times are
  // marked because either may be the wrong one.
  enter('completedtime', '2026-12-23T12:01')
  await press('#button_save')
  await answer('There are problems with the data entered')
  await vi.waitFor(() => expect(marked()).toEqual(['starttime', 'completedtime']))
  enter('completedtime', '2026-12-23T12:00')

  // Waits until the entries are stored as drafts, since the page opened next can show them only
  // from there.
  await vi.waitFor(async () => expect((await rows('select count(*) from drafts'))[0]![0]).toBeGreaterThan(0))
  await open()
  expect([valueOf('fittersname'), valueOf('additionalemail')]).toEqual([`Una O'Dell`, 'yard@example'])
  // From 09:00 to 12:00 is 180 minutes, which brings up the question about long work. Answering it
  // with false leaves the page open, so that Save can be pressed again.
  enter('starttime', '2026-12-23T09:00')
  const before = await audit()
  await press('#button_save')
  await answer('Total work time exceeds 3 hours', false)
  // The trigger makes every update of jobs fail inside the database. The row must then equal the
  // copy taken before, and the page must stay until the trigger is dropped and Save is pressed
  // again.
  await rows(`create trigger refuse before update on jobs begin select raise(abort, 'no'); end`)
  await press('#button_save')
  await answer('Total work time exceeds 3 hours', true)
  await answer('That did not work')
  expect([await audit(), page.value.screen]).toEqual([before, 'fleetauditsignatures'])
  await rows('drop trigger refuse')
  await press('#button_save')
  await answer('Total work time exceeds 3 hours', true)
  await vi.waitFor(() => expect(page.value.screen).toBe('fleetauditmain'))
  // The last three values are those of the set-up: signing changes neither the status nor the
  // synced flag nor the date of the last change.
  expect(await audit()).toEqual([
    at('09:00'),
    at('12:00'),
    180,
    'Una O%27Dell',
    'data:signed',
    'yard@example',
    1,
    9,
    'true',
    5,
  ])
})

test('a company without further recipients stores none, and Cancel stores nothing', async () => {
  setCompany({})
  // The stored address is not a valid one. As the company does not use the field, it must neither
  // block the save nor survive it, and ends as null.
  await rows(
    `update jobs set additionalEmailDestination = 'no address', fittersignatureimage = 'data:old', fittername = 'Una O%27Dell'`,
  )
  await open()
  enter('fittersname', 'Else')
  await press('#button_cancel')
  await vi.waitFor(() => expect(page.value.screen).toBe('fleetauditmain'))
  await open()
  expect([valueOf('fittersname'), valueOf('additionalemail')]).toEqual([`Una O'Dell`, null])
  // Cancel has already led to fleetauditmain, so the page is set back first. Otherwise the wait
  // after Save would pass at once and prove nothing.
  page.value = { screen: 'fleetauditsignatures', visit: 2 }
  await press('#button_save')
  await vi.waitFor(() => expect(page.value.screen).toBe('fleetauditmain'))
  expect((await audit())!.slice(2, 6)).toEqual([150, 'Una O%27Dell', 'data:old', null])
})
