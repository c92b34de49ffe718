// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { liveStock, setCompany } from '~test/fitter'
import { found, press, show } from '~test/page'
import { page } from '@/device/page'
import { prompts, type Prompt } from '@/device/prompts'
import { session } from '@/device/stores'
import { currentJob } from '@/jobs/currentJob'
import SupplyOnly from './SupplyOnly.vue'

// There is nothing to draw on.
vi.mock('@/components/SignaturePad.vue', () => ({ default: { render: () => null } }))
/**
 * `vi.mock` is moved above the imports, so the object its factory writes to has to be hoisted as
 * well. `back.now()` then calls the handler registered last, as the device's Back would.
 */
const back = vi.hoisted(() => ({ now: () => {} }))
vi.mock('@/device/backButton', () => ({ onBackButton: (pressed: () => void) => (back.now = pressed) }))

const find = (selector: string) => document.querySelector<HTMLElement>(selector)
const queue = () => rows('select type from uploadqueue')

beforeEach(async () => {
  session.set('currentjobid', '7')
  session.set('username', 'Sam')
  // Status 4 is what the Back test compares with: it stays 4 if the job could not be read, and
  // turns 9 on a pause.
  await rows(`insert into jobs (id, jobtypeid, status, tabletinitiated) values ('7', 3, 4, 'false')`)
  await rows(`insert into photos (id, jobid, type, image) values (1, '7', 'Mileage', 'data:old')`)
})

test('photos are stored and deleted at once, whatever they show', async () => {
  show(SupplyOnly)
  // Presses a button, waits until the photo prompt is up and answers it with a new image, as the
  // camera would.
  const take = async (button: string) => {
    await press(button)
    await vi.waitFor(() => expect(prompts[0]?.kind).toBe('photo'))
    ;(prompts[0]!.answer as (image: string) => void)('data:new')
  }
  // The stored photo is of type Mileage, and the gallery of this screen shows it all the same.
  await vi.waitFor(() => expect(find('#all.shown #div_gallery_preview #photo_1')).not.toBeNull())
  expect(find('#button_reject')).not.toBeNull()
  await take('#button_takephoto')
  await vi.waitFor(() => expect(find('#div_photo_preview #photo_2')).not.toBeNull())
  await press('#div_photo_1 button')
  await vi.waitFor(() => expect(find('#photo_1')).toBeNull())
  // Neither Send nor Pause was pressed, so the new row and the missing old one were written by the
  // buttons themselves.
  expect(await rows('select id, type, image, imageSource, comment from photos')).toEqual([
    [2, 'Supply Only', 'data:new', 'Camera', ''],
  ])
})

test.each(['no', 'yes'])('the fitter is asked about tyres that can have been handed over earlier: %s', async answer => {
  setCompany(liveStock)
  // The names and signatures are filled in, so that the line without tyres is what Send stops at.
  await rows(
    `update jobs set signaturestimestamp = 1, drivername = 'Ann', fittersignatureimage = 'data:1', driversignatureimage = 'data:2'`,
  )
  await rows(
    `insert into workitems (apiid, jobid, workitemtypeid, quantity, LoadSpeedIndex, SpeedRating) values (5, '7', 24, '2', '154', 'M')`,
  )
  show(SupplyOnly)
  await found('#all.shown')
  const asks = () => prompts[0] as Prompt<'question'> | undefined
  await press('#button_send')
  // The 2 is the quantity of the line inserted above, which has no tyre of the van.
  await vi.waitFor(() => expect(asks()?.text).toMatch(/handed over earlier\?\n\n2 × /))
  asks()!.answer(answer === 'yes')
  if (answer === 'yes') await vi.waitFor(() => expect(asks()?.text).toContain('wish to complete'))
  else await found('#button_send:enabled')
  // After Yes the next question is waiting, so one prompt is left; after No there is none. In
  // neither case is the table marked as lacking something.
  expect([prompts.length, find('#table_tyres .missing')]).toEqual([answer === 'yes' ? 1 : 0, null])
})

test('Back pauses the job without a question, and only leaves one that could not be read; either way it is no longer open', async () => {
  // With the table renamed, reading the lines fails while the job's own row can still be read.
  await rows('alter table workitems rename to lost')
  show(SupplyOnly)
  await vi.waitFor(() => expect(find('.failure')?.textContent).toContain('Failed to load work item details'))
  await rows('alter table lost rename to workitems')
  back.now()
  await vi.waitFor(() => expect(page.value.screen).toBe('home'))
  // Nothing is queued and the status is kept, since a pause would have saved a form that was never
  // read. The job is closed nevertheless.
  expect([await queue(), await rows('select status from jobs'), currentJob().id]).toEqual([[], [[4]], ''])

  // Leaving has emptied the current job's id, so job and page are set again for the second half.
  session.set('currentjobid', '7')
  page.value = { screen: 'supplyonly', visit: 1 }
  show(SupplyOnly)
  await found('#all.shown')
  back.now()
  await vi.waitFor(() => expect(page.value.screen).toBe('home'))
  expect([await queue(), await rows('select status from jobs'), currentJob().id]).toEqual([[['pause']], [[9]], ''])
  // `pauseJob` logs under this location unless it is told not to, so Back must leave no such row.
  expect(await rows(`select id from log where location = 'button_pause'`)).toEqual([])
})
