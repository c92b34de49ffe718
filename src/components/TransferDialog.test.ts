// @vitest-environment jsdom
import { defineComponent, h } from 'vue'
import { beforeEach, expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { show } from '~test/page'
import { prompts } from '@/device/prompts'
import { device } from '@/device/stores'
import { makeCodes, type StockCode } from '@/stock/transfers'
import { useScreen } from './screen'
import TransferDialog from './TransferDialog.vue'
import { casingTransfer, stockTransfer } from './transfers'

const close = vi.fn()

beforeEach(async () => {
  close.mockClear()
  device.set('depotId', '12')
  device.set('currentVehicleContainer', 'VAN301')
  // NUT has three free items and a fourth that is held by job '7'. Their uniqueId is the itemId
  // plus 80, which the codes made in the receiving test rely on.
  await rows(`insert into cache_vehiclestock (id, itemId, uniqueId, stockId, stockCode, barcode, jobId) values
    (1, 11, 91, 5, 'NUT', 'B1', null), (2, 12, 92, 5, 'NUT', 'B2', null), (3, 13, 93, 5, 'NUT', 'B3', null), (4, 14, 94, 5, 'NUT', 'B4', '7'),
    (5, 15, 95, 6, 'Cap (small)', 'B5', null)`)
  show(
    defineComponent({
      setup() {
        useScreen('stockmanagement', () => {})
        return () => h(TransferDialog<never, StockCode>, { transfer: stockTransfer as never, close })
      },
    }),
  )
})

/** Waits until the button is there and can be pressed: it takes no tap while another action runs. */
async function press(selector: string, then: () => unknown) {
  await vi.waitFor(() => {
    const button = document.querySelector<HTMLButtonElement>(selector)
    if (!button || button.disabled) throw new Error(selector)
    button.click()
  }, 5000)
  // The outcome is polled too, since a press starts work that ends later. The callback may
  // therefore run many times and must throw until its condition holds.
  await vi.waitFor(then, 5000)
}
const there = (selector: string) => () => expect(document.querySelector(selector)).not.toBeNull()

async function scan(button: string, text: string, then: () => unknown) {
  // The newest prompt has to be the scanner before it is answered; otherwise the text would go to
  // some other prompt.
  await press(button, () => expect(prompts.at(-1)?.kind).toBe('scan'))
  prompts.at(-1)!.answer(text as never)
  await vi.waitFor(then, 5000)
}
const told = (text: string) => () => {
  // Matching against an array of one also demands that no other prompt is open. It throws before
  // the answer is given, so the message is dismissed just once, when it is the expected one.
  expect(prompts).toMatchObject([{ text }])
  prompts[0]!.answer(undefined as never)
}
const lines = () =>
  [...document.querySelectorAll('#table_transfer tbody tr')].map(row =>
    [...row.querySelectorAll('td')].map(cell => cell.textContent.trim()),
  )

/**
 * The text of a recipient's label: the depot and the van that the stock goes to.
 */
const recipient = (depotId: string) => JSON.stringify({ depotId, destination: 'VAN302' })

test('the item whose label was scanned goes first, with as many of its kind as are asked for; what the codes carry has left the van', async () => {
  await press('#btn_transfer_send', there('#btn_transfer_scanrecipient'))
  await scan('#btn_transfer_scanrecipient', '{}', told('Invalid Barcode {}'))
  await scan('#btn_transfer_scanrecipient', recipient('12'), there('#btn_transfer_share'))
  await press('#btn_transfer_share', told('No Stock Found for Transfer'))
  // B4 is in the van, but its job holds it, so it counts as not found.
  await scan('#btn_transfer_scan', 'B4', told('Unable to find stock matching stock code B4'))
  await scan('#btn_transfer_scan', 'B2', () => expect(lines()).toMatchObject([['NUT', '1', 'N/A', 'B2', '']]))
  await scan('#btn_transfer_scan', 'NUT', told('Unable to find stock matching stock code NUT'))
  // Asking for one more takes another free NUT without a scan. The barcode that was scanned stays
  // the first of the line.
  await press('[aria-label="More"]', () => expect(lines()[0]![1]).toBe('2'))
  await press('#btn_transfer_share', there('.qr'))
  // Once the codes are on show the dialog cannot simply be closed. Deleting the line takes them
  // away and brings the button back.
  expect(document.querySelector('#btn_transfer_close')).toBeNull()
  await press('[aria-label="Delete NUT"]', there('#btn_transfer_close'))
  await scan('#btn_transfer_scan', 'B2', () => expect(lines()).toHaveLength(1))
  await press('[aria-label="More"]', () => expect(lines()[0]![1]).toBe('2'))
  await press('#btn_transfer_share', there('.qr'))
  await press('#btn_transfer_confirm', () => expect(close).toHaveBeenCalledOnce())
  // Two NUTs left: the scanned item 12 and then item 11, the first other free one. Row 3 was not
  // needed, row 4 is on a job and row 5 is of another kind.
  expect(await rows('select id from cache_vehiclestock')).toEqual([[3], [4], [5]])
  expect(
    await rows('select transactionType, itemId, uniqueId, destination, vehicleStockId from livestock_transactions'),
  ).toEqual([
    ['MoveItem_UnloadVehicle', 12, 92, 'VAN302', 2],
    ['MoveItem_UnloadVehicle', 11, 91, 'VAN302', 1],
  ])
})

test('nothing goes to a van of another depot', async () => {
  await press('#btn_transfer_send', there('#btn_transfer_scanrecipient'))
  await scan('#btn_transfer_scanrecipient', recipient('14'), there('#btn_transfer_share'))
  // This item is found by its stock code instead of its barcode; the brackets and the blank in it
  // are matched as plain text.
  await scan('#btn_transfer_scan', 'Cap (small)', () => expect(lines()).toHaveLength(1))
  await press('#btn_transfer_share', there('.qr'))
  // Depot 14 differs from the device's depot 12. That is told on confirming, after the codes were
  // shown, and the dialog then closes with no transaction written.
  await press('#btn_transfer_confirm', told('Unable to continue due to a Depot Mismatch'))
  await vi.waitFor(() => expect(close).toHaveBeenCalledOnce())
  expect(await rows('select * from livestock_transactions')).toEqual([])
})

test('what the van has, or was read before, is not received again', async () => {
  // The uId follows the numbering of the stored rows: code(11) has 91 and so equals an item
  // already in the van, while code(20) has 100 and is new.
  const code = (iId: number, dId = '12'): StockCode => ({
    iId,
    uId: iId + 80,
    sId: 5,
    sT: null,
    sC: 'NUT',
    sD: null,
    bC: `B${iId}`,
    dId,
  })
  await press('#btn_transfer_receive', there('.qr'))
  await scan('#btn_transfer_scan', recipient('12'), told(`Invalid Barcode ${recipient('12')}`))
  await scan('#btn_transfer_scan', '', there('#btn_transfer_close'))
  // In each pair the first item is to be skipped: 11 is in the van, and 20 was read with the pair
  // before. The last line must therefore show B20 and then B21.
  for (const codes of [
    [code(11), code(20)],
    [code(20), code(21, '14')],
  ]) {
    await scan('#btn_transfer_scan', makeCodes(codes)[0]!.text, () =>
      expect(lines().at(-1)![2]).toBe(`B${codes[1]!.iId}`),
    )
  }
  expect(lines()).toHaveLength(2)
  // Nothing in this code is new any more. The message comes when every item is skipped, not when
  // just some are, as in the pairs above.
  await scan('#btn_transfer_scan', makeCodes([code(11), code(20)])[0]!.text, told('Stock Already Received'))
  // Item 21 belongs to depot 14 and is turned down, but that does not stop item 20, which is still
  // loaded.
  await press('#btn_transfer_confirm', told("Item depot does not match User's depot."))
  await vi.waitFor(() => expect(close).toHaveBeenCalledOnce())
  expect(await rows('select transactionType, itemId from livestock_transactions')).toEqual([
    ['MoveItem_LoadVehicle', 20],
  ])
})

test("a casing is found by its barcode before another's number, or by what is written on it; one on a job is not", async () => {
  await rows(`insert into cache_companydata (id, name) values (3, 'Northgate')`)
  // Fleet 9 names a company that has no row. Its casing then shows 'N/A' for the fleet as well,
  // although the fleet itself is stored.
  await rows(`insert into cache_fleetdata (id, fullname, companyid) values (8, 'Stobbart%27s [S]', 3), (9, 'Lost', 99)`)
  // The text 80 is the barcode of casing 2 and also the barcode id of casing 1, so it shows which
  // of the two is compared first.
  await rows(`insert into cache_casings (itemId, casingStockCode, casingBarcode, casingBarcodeId, casingSerialNumber, fleetId, jobId) values
    (1, 'C1', '70', '80', 'S 1', 8, null), (2, 'C1', '80', '90', 'S 2', 9, null), (3, 'C1', '60', '60', 'S 3', 8, '7')`)
  const free = await casingTransfer.readFree()
  expect(free.map(({ fleetName, companyName }) => [fleetName, companyName])).toEqual([
    [`Stobbart's [S]`, 'Northgate'],
    ['N/A', 'N/A'],
  ])
  // The lookup resolves to a function that picks from the free casings. 60 belongs to a casing on
  // a job, and 'null' must not match a missing value.
  const scanned = await Promise.all(
    ['80', '90', '60', 'null', ''].map(async text => (await casingTransfer.findScanned(text))(free)?.itemId),
  )
  expect(scanned).toEqual([2, 2, undefined, undefined, undefined])
  // The fleet may be typed in part and in other case: STOBBART'S finds "Stobbart's [S]".
  expect(casingTransfer.findTyped('C1', 'S 1', `STOBBART'S`)(free)?.itemId).toBe(1)
  expect(casingTransfer.findTyped('C1', 'S 1 ', 'S')(free)).toBeUndefined()
})
