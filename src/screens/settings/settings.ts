import { device } from '@/device/stores'
import { transaction, type Queries } from '@/database/connection'
import { logInfo } from '@/database/log'
import type { Choice } from '@/database/query'
import { GetTabletSetting, UpdateTabletSetting } from '@/database/settings'
import { encodeText, wholeNumber } from '@/database/text'
import type { CompanySettings } from '@/server/companySettings'
import { listVehicleTypes } from '@/vehicles/type'

/** The check boxes, with the value that is stored for a ticked one. */
const valuesOfTicked = {
  backgroundupload: true,
  sendphotosonpause: false,
  allowuploadwhilejobinprogress: true,
  audioalertfornewjobs: true,
}
export type Tick = keyof typeof valuesOfTicked
const ticks = Object.keys(valuesOfTicked) as Tick[]

export const daysUntilDeletion: Choice[] = Array.from({ length: 7 }, (_, place) => ({
  value: place + 1,
  text: `${place + 1} Days`,
}))

export async function LoadSettings({ EnableVehicleTypes }: CompanySettings) {
  const language = (await GetTabletSetting('language')) ?? 'english'
  const wheelpositionorder = (await GetTabletSetting('wheelpositionorder')) ?? 'anticlock'
  const isTicked = {} as Record<Tick, boolean>
  for (const name of ticks) isTicked[name] = (await GetTabletSetting(name)) === String(valuesOfTicked[name])
  const { types, chosen } = EnableVehicleTypes ? await listVehicleTypes() : { types: [], chosen: null }
  const days = wholeNumber(device.get('DaysUntilCompletedJobDeletion'))
  const form = {
    ...isTicked,
    language,
    wheelpositionorder,
    vehicleType: chosen as Choice | null,
    torqueWrenchNumber: device.get('setting_torquewrenchnumber') ?? '',
    daysUntilDeletion: daysUntilDeletion.find(({ value }) => value === days) ?? null,
    /** What a developer has typed. Null means that the stored count stands. */
    transactionCount: null as string | null,
  }
  return { form, types }
}

export type SettingsForm = Awaited<ReturnType<typeof LoadSettings>>['form']

/** The number is forgotten after 12 hours. They begin with the first number, and changing it does not renew them. */
function UpdateTorqueWrenchNumber(number: string) {
  if (!number) {
    device.remove('setting_torquewrenchnumber')
    device.remove('setting_torquewrenchnumber_timestamp')
    return
  }
  device.set('setting_torquewrenchnumber', encodeText(number))
  if (device.get('setting_torquewrenchnumber_timestamp') === null)
    device.set('setting_torquewrenchnumber_timestamp', String(Date.now()))
}

/** An empty choice changes nothing: the stored vehicle type or number of days stays. */
export async function ApplyChanges(
  form: SettingsForm,
  save: (store: (tx: Queries) => Promise<void>) => Promise<void> = transaction,
) {
  await save(async tx => {
    await UpdateTabletSetting('language', form.language, tx)
    await UpdateTabletSetting('wheelpositionorder', form.wheelpositionorder, tx)
    for (const name of ticks) await UpdateTabletSetting(name, form[name] === valuesOfTicked[name], tx)
  })
  device.set('CurrentLanguage', form.language)
  if (form.vehicleType) device.set('DefaultVehicleType', String(form.vehicleType.value))
  if (form.daysUntilDeletion) device.set('DaysUntilCompletedJobDeletion', String(form.daysUntilDeletion.value))
  UpdateTorqueWrenchNumber(form.torqueWrenchNumber)
}

/**
 * Stores only a whole number that was typed. The count that the screen has shown must not be written back, since an
 * upload may have counted on meanwhile.
 */
export async function UpdateTransactionCount(typed: string | null) {
  const before = device.get('wmsCurrentTransactionCount')
  const count = /^\d+$/.test(typed ?? '') ? typed : null
  await logInfo({
    file: 'settings',
    location: 'UpdateTransactionCount',
    description: 'Manually Setting Transaction Count',
    details: `Before: ${before} After: ${count ?? before}`,
  })
  if (count !== null) device.set('wmsCurrentTransactionCount', count)
}
