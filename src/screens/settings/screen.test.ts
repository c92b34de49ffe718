// @vitest-environment jsdom
import { readFileSync } from 'node:fs'
import { beforeEach, expect, test, vi } from 'vitest'
import { control, hold, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { liveStock, setCompany } from '~test/fitter'
import { close, found, press, show, soon } from '~test/page'
import { UpdateLanguage } from '@/components/texts'
import { page } from '@/device/page'
import { prompts } from '@/device/prompts'
import { device } from '@/device/stores'
import Settings from './Settings.vue'

// Registering for the back button does nothing here, so mounting the screen needs no real button.
vi.mock('@/device/backButton', () => ({ onBackButton: () => {} }))

beforeEach(async () => {
  useBackOffice()
  setCompany(liveStock)
  await rows(`update settings set value = 'false' where id = 'backgroundupload'`)
  await open()
})

/**
 * Resolves only once the screen is shown, so a test can press its buttons straight away.
 */
async function open() {
  show(Settings)
  await found('#all.shown')
}

const heartbeat = '/TabletAPI/SignalHeartbeat'
const askedFor = async (path: string) =>
  (await control<{ path: string }[]>('requests')).filter(request => request.path === path).length
/**
 * The visit has to be one above the noted one, so opening a screen of the same name again also
 * counts as leaving.
 */
const leftFor = (screen: string, visit: number) => soon(() => expect(page.value).toEqual({ screen, visit: visit + 1 }))

// The first pass closes the dialog while the heartbeat is still unanswered, the second leaves it
// open. The single count at the end covers both: nothing from the closed pass, and one request
// from the pass with two clicks.
test('while the server is looked for, the stored lists are asked for once, or not at all where the fitter closes', async () => {
  for (const ends of ['#button_cacheddata_close', null]) {
    const server = await hold(heartbeat)
    await press('#button_updatecacheddata')
    ;(await found('.updatecheckbox[aria-label="Tyre Brand Data"]')).click()
    const update = await found('#button_cacheddata_update')
    // Both clicks come without a wait between them, so the second arrives before the screen has
    // had time to react to the first.
    update.click()
    update.click()
    // Closing earlier than this would not test the case, since the search for the server has to be
    // under way.
    await server.isAsked()
    if (ends) await press(ends)
    await server.answer()
  }
  await soon(() => expect(document.body.textContent).toContain('Update complete!'))
  expect(await askedFor('/TabletAPI/GetBulkTyreBrands')).toBe(1)
})

test('after an update the list says when it was', async () => {
  await rows('update cache_lastupdated set lastupdated = null')
  await press('#button_updatecacheddata')
  // The element is kept and read again after the update, so the text has to change in place.
  const said = await found('#table_text_lastupdated_cache_casingdestinations')
  expect(said.textContent).toBe('Not Cached')
  ;(await found('.updatecheckbox[aria-label="Casing Destinations"]')).click()
  await press('#button_cacheddata_update')
  await soon(() => expect(said.textContent).toMatch(/^\d{4}\//))
})

test('a silent server holds back neither the settings nor the way out', async () => {
  const { visit } = page.value
  // One entry that is not held back gives the upload something to send.
  await rows(`insert into uploadqueue (type, jobid, itemid, holdinqueue) values ('fitterStatus', '7', 1, 'false')`)
  for (const path of [heartbeat, '/TabletAPI/GetWorkItemTypes']) await control('answers', { path, delay: 10_000_000 })
  await press('#button_uploadcachedjobs')
  // Settings are changed only after the upload has asked for the server, so they are applied while
  // it still waits.
  await soon(async () => expect(await askedFor(heartbeat)).toBe(1))
  ;(await found('#radiobutton_lang_german')).click()
  await press('#button_applychanges')
  await leftFor('settings', visit)
  expect(await rows(`select value from settings where id = 'language'`)).toEqual([['german']])
})

test('the question about the stock of the van stays until it has come, or tells why it has not', async () => {
  const warehouse = await hold('/LiveStockAPI/GetAllItemsByContainer')
  await press('#button_refreshvehiclestock')
  await press('#button_areyousure_refreshvehiclestock_yes')
  await found('#dimmer_refreshvehiclestock')
  // The refusal has to do two things: show its own message as a prompt, and take the question
  // away. The button is looked for again only after the prompt is answered.
  await warehouse.answer({ status: 400, body: { Message: 'No van.' } })
  await soon(() => expect(prompts).toMatchObject([{ text: 'No van.' }]))
  expect(document.querySelector('#modal_areyousure_refreshvehiclestock')).toBeNull()
  prompts[0]!.answer(undefined as never)
  await found('#button_refreshvehiclestock:not([disabled])')
})

test('the English question about the stock of the van has English answers in every language', async () => {
  // Kept before the stub replaces it, because the stub hands on everything but language files and
  // would otherwise call itself.
  const office = fetch
  vi.stubGlobal('fetch', async (address: string, init: RequestInit) =>
    address.startsWith('lang/') ? new Response(readFileSync(`public/${address}`, 'utf8')) : office(address, init),
  )
  await rows(`update settings set value = 'german' where id = 'language'`)
  await UpdateLanguage()
  await press('#button_refreshvehiclestock')
  const answers = ['no', 'yes'].map(
    async answer => (await found(`#button_areyousure_refreshvehiclestock_${answer}`)).textContent,
  )
  expect(await Promise.all(answers)).toEqual(['No', 'Yes'])
})

test('what was changed is still there when the page comes back, and can be applied', async () => {
  ;(await found('#radiobutton_lang_german')).click()
  // Closing before the draft is stored would leave nothing to come back to.
  await soon(async () => expect(await rows('select count(*) from drafts')).not.toEqual([[0]]))
  close()
  await open()
  await found('#radiobutton_lang_german.on')
  expect(document.querySelector('.screen.waits')).toBeNull()
  const { visit } = page.value
  await press('#button_applychanges')
  await leftFor('settings', visit)
  // Applying moves the choice into the settings and empties the drafts, so an applied change is
  // not offered again.
  expect([await rows(`select value from settings where id = 'language'`), await rows('select * from drafts')]).toEqual([
    [['german']],
    [],
  ])
})

test('what was chosen can be changed, but not taken back: nothing says how it is without', async () => {
  close()
  device.set('DaysUntilCompletedJobDeletion', '5')
  await open()
  ;(await found('#div_daysuntildeletion .q-field__native')).click()
  await found('.options .q-item')
  // The exact list shows that there is no empty entry. ApplyChanges skips an empty choice, so such
  // an entry could not clear the stored 5.
  expect([...document.querySelectorAll('.options .q-item')].map(item => item.textContent)).toEqual(
    [1, 2, 3, 4, 5, 6, 7].map(days => `${days} Days`),
  )
})
