// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { found, press, show, type } from '~test/page'
import { page } from '@/device/page'
import { prompts } from '@/device/prompts'
import { session } from '@/device/stores'
import JobMain from './JobMain.vue'

// The stub registers nothing. The test leaves the details through their own close button instead.
vi.mock('@/device/backButton', () => ({ onBackButton: () => {} }))

test('an order number that was typed goes with the job, also where the details were closed without a save', async () => {
  session.set('currentjobid', '50054')
  session.set('job_current_type', '2')
  session.set('policiesShown', 'true')
  page.value = { screen: 'job-main', visit: 1 }
  await rows(`insert into cache_fleetdata (id, fullname) values (4, 'Corley')`)
  await rows(`insert into cache_vehicledata (id, vrm, fleetid, osvaxleconfig) values ('88', 'AB1', 4, '2S;')`)
  await rows(
    `insert into jobs (id, jobtypeid, status, vehicleid, fleetid, ordernumber) values ('50054', 2, 4, '88', 4, 'PO 1')`,
  )
  show(JobMain)
  await found('#all.shown')
  await press('#button_details')
  // The quotes make the encoding visible: the last assertion expects this text as PO %2277%22.
  type(await found<HTMLInputElement>('#input_details_ordernumber'), `PO "77"`)
  await press('#button_details_close')
  // Closing the details has written nothing yet, so the row still holds the order number from the
  // insert.
  expect(await rows('select ordernumber from jobs')).toEqual([['PO 1']])
  await press('#button_pause')
  await vi.waitFor(() => expect(prompts).toMatchObject([{ name: 'pause' }]))
  // The pause waits for this answer. The change to the home screen then shows that it has
  // finished.
  prompts[0]!.answer(true as never)
  await vi.waitFor(() => expect(page.value.screen).toBe('home'))
  // The select has no join condition and pairs each job with each queue row, so a single result
  // row also proves that the job was queued once.
  expect(await rows('select j.ordernumber, q.ordernumber as sent from jobs j, queue_jobs q')).toEqual([
    ['PO %2277%22', 'PO %2277%22'],
  ])
})
