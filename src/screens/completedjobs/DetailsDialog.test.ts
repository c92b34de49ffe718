// @vitest-environment jsdom
import { defineComponent, h, nextTick } from 'vue'
import { expect, test } from 'vitest'
import { show } from '~test/page'
import { useScreen } from '@/components/screen'
import type { JobDetails } from './details'
import DetailsDialog from './DetailsDialog.vue'

/**
 * The dialog is rendered inside a small component that calls `useScreen` first, so that it finds
 * the texts of its screen. The job needs only the fields a test looks at, hence the cast.
 */
async function open(job: Record<string, string | number | null>, isSupplyOnly = false) {
  const details = { job, isSupplyOnly, rows: [] } as unknown as JobDetails
  show(
    defineComponent(() => {
      useScreen('completedjobs', async () => {})
      return () => h(DetailsDialog, { details })
    }),
  )
  await nextTick()
  const texts = (selector: string) =>
    [...document.querySelectorAll('.sheet ' + selector)].map(element => element.textContent.trim())
  // Values come back in page order, so the expected lists depend on the order of the fields in the
  // dialog.
  return { values: texts(':is(dd, p)'), ticked: texts('[aria-checked=true]'), headings: texts('h2') }
}

const fields = ['drivername', 'drivertelephone', 'authbyrole', 'ordernumber', 'thirdpartyref', 'location', 'mileage']
const all = (value: string | null) => Object.fromEntries(fields.map(field => [field, value]))

// The last four fields have a substitute only for null and show an empty text as it is. The
// telephone and the role replace an empty text as well.
test.each([
  ['missing', null, ['', 'None provided', 'Driver', 'None', 'None', 'Not available', 'Not available']],
  ['empty', '', ['', 'None provided', 'Driver', '', '', '', '']],
  ['given', 'x', fields.map(() => 'x')],
])('values that are %s', async (_, value, values) => {
  expect((await open(all(value))).values).toEqual(values)
})

// The flags are texts, so 'false' must not count as ticked. The batch number can be the text
// 'null', which must not bring up its heading.
test('rates and charges, and the batch number of a job made on the device', async () => {
  expect(
    await open({ dayrate: 'true', nightrate: 'true', sitecharge: 'true', adminfee: 'false', batchnumber: 'null' }),
  ).toMatchObject({
    ticked: ['Day rate', 'Site charge'],
    headings: expect.not.arrayContaining(['Batch Number:']) as string[],
  })
  expect((await open({ dayrate: 'false', nightrate: 'true', adminfee: 'true', batchnumber: 'a4_1' })).ticked).toEqual([
    'Night rate',
    'Admin fee',
  ])
  // A supply-only job shows four of the seven values, followed by its batch number.
  expect(await open({ ...all(null), batchnumber: 'a4_1' }, true)).toEqual({
    values: ['', 'None provided', 'Driver', 'Not available', 'a4_1'],
    ticked: [],
    headings: ['Customer details:', 'Location:', 'Batch Number:'],
  })
})
