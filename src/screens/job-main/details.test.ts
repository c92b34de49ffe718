// @vitest-environment jsdom
import { defineComponent, h } from 'vue'
import { beforeEach, expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { show, type } from '~test/page'
import { useScreen } from '@/components/screen'
import { prompts } from '@/device/prompts'
import { session } from '@/device/stores'
import { GetTabletJobById } from '@/jobs/lookups'
import { checkMileage, detailsOf, readTypedMileage } from './details'
import MileageEntry from './MileageEntry.vue'

// An empty text becomes 0 through Number, so '', '0' and '-5' all fail the test for a positive
// number and give ''. The last two rows are the edge of the cap: 9999999 passes unchanged, and one
// more is cut back to it.
test.each([
  ['45000', '45000'],
  ['0', ''],
  ['', ''],
  ['-5', ''],
  ['9999999', '9999999'],
  ['10000000', '9999999'],
])('a mileage of %j is kept as %j', (typed, kept) => expect(checkMileage(typed)).toBe(kept))

// A separator is dropped only before exactly three digits: '1.412 873' loses both of its
// separators, while '412,' and '412.5' keep theirs, so reading stops there at 412. The cap while
// typing is 2147483648, far above the one that checkMileage applies.
test.each([
  ['12ab', '12'],
  ['ab', ''],
  ['99999999999', '2147483648'],
  ['412,873', '412873'],
  ['1.412 873', '1412873'],
  ['412,', '412'],
  ['412.5', '412'],
])('%j typed shows %j', (typed, shown) => expect(readTypedMileage(typed)).toBe(shown))

beforeEach(async () => {
  session.set('currentjobid', '7')
  await rows(`insert into jobs (id, mileage) values ('7', '450')`)
})

async function open() {
  const details = detailsOf((await GetTabletJobById('7'))!)
  show(
    defineComponent({
      setup() {
        useScreen('job-main', async () => {})
        return () => h(MileageEntry, { details, required: true })
      },
    }),
  )
}

const field = () => document.querySelector<HTMLInputElement>('#input_details_mileage')!
const tick = () => document.querySelector<HTMLElement>('#checkbox_details_mileagerequired')!.click()
const stored = async () => (await rows('select mileage, mileagenotavailable from jobs'))[0]

test('a mileage that can not be read is kept in mind for this visit', async () => {
  await open()
  tick()
  await vi.waitFor(async () =>
    expect([await stored(), field().value, field().disabled]).toEqual([['', 'true'], '', true]),
  )
  // The row holds an empty mileage by now, so the 450 that returns has to come from what the
  // mounted field remembers, not from the database.
  tick()
  await vi.waitFor(async () =>
    expect([await stored(), field().value, field().disabled]).toEqual([['450', 'false'], '450', false]),
  )
})

test('the mileage is stored while it is typed', async () => {
  await open()
  type(field(), '450120')
  await vi.waitFor(async () => expect([await stored(), field().value]).toEqual([['450120', 'false'], '450120']))
})

test('what was not stored does not show as if it were', async () => {
  await open()
  // Each update of jobs fails from here on while reads still work, so the 450 expected below is
  // what the row still holds.
  await rows(`create trigger refuse before update on jobs begin select raise(abort, 'no'); end`)
  type(field(), '999')
  field().dispatchEvent(new Event('change'))
  await vi.waitFor(() => expect([prompts.length, field().value]).toEqual([1, '450']))
  tick()
  await vi.waitFor(() => expect([field().value, field().disabled]).toEqual(['450', false]))
})
