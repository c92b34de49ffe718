// @vitest-environment jsdom
import { defineComponent, h } from 'vue'
import { beforeEach, expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { found, press, show, type } from '~test/page'
import { findFleets } from '@/vehicles/lists'
import { findAllRegistrations, findFleetNumbers, findRegistrations } from '@/vehicles/uncalled'
import ExistingVehicle from './ExistingVehicle.vue'
import { useScreen } from './screen'

const answer = vi.fn()

beforeEach(async () => {
  // The mock is shared by the tests of the file, so calls left from an earlier one would break the
  // check that nothing was answered yet.
  answer.mockClear()
  await rows(
    `insert into cache_fleetdata (id, name, fullname) values (1, 'B', 'Bo%27ness [B]'), (2, 'A', 'Abo%27 [A]'), (3, 'C', 'Corley')`,
  )
  // Two rows are there to be left out: the vehicle with id '0' appears in none of the lists below,
  // and 'AB 4' belongs to fleet 99, which has no row.
  await rows(`insert into cache_vehicledata (id, vrm, fleetnumber, fleetid) values
    ('0', 'ABX 0', 'F-20', 1), ('7', 'XAB 1', 'F-1', 1), ('8', 'ABX 2', 'F-2', 1), ('9', 'AB 3', null, 2), ('10', 'AB 4', '', 99)`)
  show(
    defineComponent({
      setup() {
        useScreen('changevehicle', async () => {})
        return () => h(ExistingVehicle, { onAnswer: answer })
      },
    }),
  )
})

test('each list has the names that hold or begin with what was typed', async () => {
  const texts = async (found: Promise<{ text: string }[]>) => (await found).map(({ text }) => text)
  // The names are stored with %27 and matched decoded, so a typed apostrophe finds them. They come
  // back by name, not by id.
  expect(await texts(findFleets(`o'`, 'changevehicle'))).toEqual([`Abo' [A]`, `Bo'ness [B]`])
  // Within a fleet a registration must begin with the text, so 'XAB 1' is missing here, though the
  // search over all fleets below does find it.
  expect(await texts(findRegistrations('ab', 1, 'changevehicle'))).toEqual(['ABX 2'])
  expect(await texts(findFleetNumbers('-2', 1, 'changevehicle'))).toEqual(['F-2'])
  expect(await texts(findAllRegistrations('ab', 'changevehicle'))).toEqual([
    `AB 3\n[Abo' [A]]`,
    `ABX 2\n[Bo'ness [B]]`,
    `XAB 1\n[Bo'ness [B]]`,
  ])
})

async function choose(field: string, typed: string, text: string) {
  const input = await found<HTMLInputElement>(`#input_${field}`)
  input.focus()
  type(input, typed)
  // The options appear some time after typing. The throw makes waitFor try again, and the click
  // happens in the same pass that finds the item.
  await vi.waitFor(() => {
    const item = [...document.querySelectorAll<HTMLElement>('.options .q-item')].find(
      ({ textContent }) => textContent === text,
    )
    if (!item) throw new Error(text)
    item.click()
  }, 5000)
}

test('a vehicle is chosen by one of its names within its fleet, and shows the other', async () => {
  await press('#radiobutton_fleetname')
  await press('#button_search_select')
  await found('#label_warning_search_fleet')
  expect(answer).not.toHaveBeenCalled()
  await choose('search_fleet', 'bo', `Bo'ness [B]`)
  await choose('search_regnumber', 'abx', 'ABX 2')
  await vi.waitFor(async () => expect((await found<HTMLInputElement>('#input_search_fleetnumber')).value).toBe('F-2'))
  // The press is repeated until the answer has arrived. The check accepts any matching call, so an
  // extra press does no harm.
  await vi.waitFor(async () => {
    await press('#button_search_select')
    expect(answer).toHaveBeenCalledWith('8')
  })
})
