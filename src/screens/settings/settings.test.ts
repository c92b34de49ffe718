/*
 * Checks how the settings form is read, changed and stored, and how an upload that was asked for
 * runs beside it. Most tests go through a full round: the form is loaded, some fields are
 * replaced, and the whole form is applied. Results are then read from two places, the settings
 * table and the device store, because ApplyChanges writes to the device only after the table has
 * been saved. The last tests cover the upload queue and the typed transaction count.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { openPage } from '@/device/page'
import { device } from '@/device/stores'
import { itemTypes } from '@/upload/itemTypes'
import { remove } from '@/upload/outcome'
import { ApplyChanges, LoadSettings, UpdateTransactionCount, type SettingsForm } from './settings'
import { uploadNow } from './upload'

beforeEach(() => {
  vi.restoreAllMocks()
  useBackOffice()
})

const company = { EnableVehicleTypes: true }
const load = async () => (await LoadSettings(company)).form
const stored = async () =>
  Object.fromEntries(await rows('select id, value from settings order by id')) as Record<string, string>
/**
 * Fields that are not named are written back as they were loaded, as when the fitter applies an
 * untouched screen.
 */
const change = async (changes: Partial<SettingsForm>) => ApplyChanges({ ...(await load()), ...changes })

test('what is applied is there at the next opening, and what is not chosen stays', async () => {
  await rows(`insert into cache_vehicletypes (vehicleTypeId, vehicleTypeName) values (1, 'Truck'), (3, 'Bo%27s')`)
  // Without a row the box is unticked, since a missing value does not equal 'true'. The vehicle
  // type 9 is not among types 1 and 3, so the form shows no choice.
  await rows(`delete from settings where id = 'backgroundupload'`)
  device.set('DefaultVehicleType', '9')
  expect(await load()).toEqual({
    language: 'english',
    wheelpositionorder: 'anticlock',
    backgroundupload: false,
    sendphotosonpause: false,
    allowuploadwhilejobinprogress: true,
    audioalertfornewjobs: true,
    vehicleType: null,
    torqueWrenchNumber: '',
    daysUntilDeletion: null,
    transactionCount: null,
  })
  await change({
    language: 'french',
    wheelpositionorder: 'alpha',
    backgroundupload: true,
    sendphotosonpause: true,
    audioalertfornewjobs: false,
  })
  // A ticked sendphotosonpause is stored as 'false', the reverse of the other boxes. The setting
  // onlyautouploadwhenidle is not on the form and keeps its value.
  expect(await stored()).toEqual({
    language: 'french',
    wheelpositionorder: 'alpha',
    backgroundupload: 'true',
    sendphotosonpause: 'false',
    allowuploadwhilejobinprogress: 'true',
    audioalertfornewjobs: 'false',
    onlyautouploadwhenidle: 'false',
  })
  expect([
    device.get('CurrentLanguage'),
    device.get('DefaultVehicleType'),
    device.get('DaysUntilCompletedJobDeletion'),
  ]).toEqual(['french', '9', null])

  const chosen = { vehicleType: { value: 3, text: `Bo's` }, daysUntilDeletion: { value: 5, text: '5 Days' } }
  await change(chosen)
  expect(await load()).toMatchObject({ ...chosen, language: 'french', sendphotosonpause: true })
})

test('where one setting can not be stored, all stay', async () => {
  const before = await stored()
  // This setting is the last of the six to be written, so the language has already been changed
  // within the transaction when the fault comes and has to be rolled back.
  await rows(
    `create trigger fault before insert on settings when new.id = 'audioalertfornewjobs' begin select raise(abort, 'fault'); end`,
  )
  await expect(change({ language: 'german', torqueWrenchNumber: '7' })).rejects.toThrow()
  expect([await stored(), device.get('CurrentLanguage'), device.get('setting_torquewrenchnumber')]).toEqual([
    before,
    null,
    null,
  ])
})

test('the 12 hours of a torque wrench number go on under another, and end with an empty field', async () => {
  const held = () => [device.get('setting_torquewrenchnumber'), device.get('setting_torquewrenchnumber_timestamp')]
  // Only the date is faked, so timers that the code waits for still run.
  vi.useFakeTimers({ now: 5000, toFake: ['Date'] })
  await change({ torqueWrenchNumber: `O'Dell 1` })
  vi.setSystemTime(9000)
  // The loaded number is already encoded and is encoded again here; it has to come out the same,
  // with the time of the first entry, 5000.
  await change({})
  expect(held()).toEqual(['O%27Dell 1', '5000'])
  await change({ torqueWrenchNumber: '2' })
  expect(held()).toEqual(['2', '5000'])
  await change({ torqueWrenchNumber: '' })
  vi.useRealTimers()
  expect(held()).toEqual([null, null])
})

test('an upload that the fitter asks for needs no background uploads, and leaves his work alone where they must', async () => {
  const handle = vi.spyOn(itemTypes.fitterStatus, 'handle').mockResolvedValue(remove())
  await change({ backgroundupload: false, allowuploadwhilejobinprogress: false })
  // With a job open the upload must stop before both entries are sent. From the home page the rest
  // follows, and a total of exactly two shows that none is sent twice.
  for (const job of [1, 2])
    await rows(`insert into uploadqueue (type, jobid, itemid, holdinqueue) values ('fitterStatus', ?, 1, 'false')`, job)
  openPage('job-main')
  await uploadNow()
  const sent = handle.mock.calls.length
  openPage('home')
  await uploadNow()
  expect([sent < 2, handle.mock.calls.length]).toEqual([true, 2])
})

test.each([
  ['12', '12'],
  ['', '7'],
  ['1.5', '7'],
  [null, '7'],
])('a count typed as %j is %s', async (typed, count) => {
  device.set('wmsCurrentTransactionCount', '7')
  await UpdateTransactionCount(typed)
  expect(device.get('wmsCurrentTransactionCount')).toBe(count)
  // The attempt is logged even when the typed text is refused; then both counts read 7.
  expect(await rows('select details from log')).toEqual([[`%22Before: 7 After: ${count}%22`]])
})
