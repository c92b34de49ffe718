import { isOver } from '@/components/actions'
import { shellTexts } from '@/components/shellTexts'
import { useTexts } from '@/components/texts'
import { localDateTimeText } from '@/device/clock'
import { alert } from '@/device/prompts'
import { device } from '@/device/stores'
import { CreateLogEntry, Reported, timedFault } from '@/database/log'
import * as store from '@/reference/vehicleCheck'
import { CheckConnectionToServer } from '@/server/connection'
import { entriesOf, type Entry, type ListName, type Question } from './list'

/**
 * The daily questions about the van. Each step settles once what it has shown has been dealt with, at once where
 * nothing is due.
 */
export interface VehicleCheck {
  // In this order before the home screen shows.
  CheckEndOfDayCompletion: () => Promise<unknown>
  CheckUnsentAnswers: () => Promise<unknown>
  PopulateVehicleCheckList: () => Promise<unknown>
  /** Where the end of the day has questions; until the screen is left. */
  SetMidnightCheckInterval: (timeToElapse: number) => void
  /** Between the last upload and the log-out. */
  ShowEndOfDayQuestions: () => Promise<unknown>
}

export interface Sheet {
  list: ListName
  /** The day that it is about. */
  date: Date
  /** That day is over, and its questions are still open. */
  isLate: boolean
  entries: Entry[]
}

export interface Asks {
  /** Resolves once the list is complete. */
  fill: (sheet: Sheet) => Promise<store.VehicleCheckAnswer[]>
  confirm: (text: string, answers?: { yes: string; no: string }) => Promise<boolean>
}

/** What goes wrong in it is in the log, and whoever waits for it goes on. */
async function step(location: string, description: string, work: () => Promise<unknown>) {
  try {
    await work()
  } catch (error) {
    if (isOver(error)) throw error
    if (!(error instanceof Reported))
      void CreateLogEntry({ file: 'home', location, description, details: timedFault(error), code: 0 })
  }
}

const midnight = (date: Date) => new Date(date.getFullYear(), date.getMonth(), date.getDate())

/** When the home screen last opened. */
const signInDate = () => new Date(device.get('signInDate') ?? Date.now())
export const isNewDay = () => midnight(new Date()) > midnight(signInDate())

let lastSend = Promise.resolve()
let sends = 0

/** Sends all answers that wait. One after the other: what is under way is not sent again. */
async function send() {
  sends++
  const sent = lastSend
    .then(async () => {
      const answers = await store.GetPendingAnswers()
      if (answers.length && (await CheckConnectionToServer()).quality === 'ok')
        await store.SendVehicleCheckAnswers(answers)
    })
    .finally(() => sends--)
  lastSend = sent.catch(() => {})
  await sent
}

/** The home screen does not wait for the server: the answers are safe on the device. */
const sendBehind = () => void send().catch(() => {})

/** Resolves once the answers are stored. If they can't be, the fitter is told, and the list stays due. */
async function fillIn(list: ListName, date: Date, questions: Question[], { fill }: Asks, isLate = false) {
  const begun = await store
    .GetBegunAnswers(list === 'start' ? 'isStartOfDayAnswer' : 'isEndOfDayAnswer', midnight(date))
    .catch(() => [])
  const answers = await fill({ list, date, isLate, entries: entriesOf(questions, begun) })
  try {
    await store.CacheVehicleChecklistAnswers(answers)
  } catch (error) {
    void alert(useTexts(shellTexts).value.failed)
    throw error
  }
}

export const ShowEndOfDayQuestions = (asks: Asks, isLate = false) =>
  step('ShowEndOfDayQuestions', 'Failed to ask the end of day questions', async () => {
    const questions = await store.GetEndOfDayVehicleCheckQuestions()
    if (
      !questions.length ||
      device.get('show_vehiclecheck_end') !== 'true' ||
      device.get('endQuestionsAnswered') !== 'false'
    )
      return
    await fillIn('end', signInDate(), questions, asks, isLate)
    device.set('endQuestionsAnswered', 'true')
    if (isLate) sendBehind()
    else await send()
  })

export const CheckEndOfDayCompletion = (asks: Asks) =>
  step('CheckEndOfDayCompletion', 'Error Checking end of day completion', async () => {
    if (!isNewDay()) return
    if (device.get('vehicleCheckStart') === 'false')
      device.set('vehicleCheckStart', device.get('show_vehiclecheck_start') ?? 'false')
    await ShowEndOfDayQuestions(asks, true)
  })

const unsent = 'Unsent vehicle check list answers have been found. Do you wish to send this data now?'
const later =
  'All unsent answers will attempt to send again upon sending the next set of vehicle check list answers. Do you wish to continue?'

export const CheckUnsentAnswers = ({ confirm }: Asks) =>
  step('CheckUnsentAnswers', 'Error getting unsent answers', async () => {
    if (sends || !(await store.GetPendingAnswers()).length) return
    while (!(await confirm(unsent, { yes: 'Send Now', no: 'Send Later' }))) if (await confirm(later)) return
    sendBehind()
  })

export const PopulateVehicleCheckList = (asks: Asks) =>
  step('PopulateVehicleCheckList', 'Failed to populate vehicle checklist', async () => {
    const questions = await store.GetStartOfDayVehicleCheckQuestions()
    if (!questions.length || device.get('show_vehiclecheck_start') !== 'true') return
    if (isNewDay()) device.set('vehicleCheckStart', 'true')
    if (device.get('vehicleCheckStart') !== 'true') return
    await fillIn('start', new Date(), questions, asks)
    device.set('vehicleCheckStart', 'false')
    device.set('endQuestionsAnswered', 'false')
    // The home screen may never come to open: the day has begun all the same.
    device.set('signInDate', localDateTimeText())
    sendBehind()
  })
