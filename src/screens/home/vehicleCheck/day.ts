import { isOver } from '@/components/actions'
import { shellTexts } from '@/components/shellTexts'
import { useTexts } from '@/components/texts'
import { localDateTimeText } from '@/device/clock'
import { alert } from '@/device/prompts'
import { device, session } from '@/device/stores'
import { CreateLogEntry, Reported, timedFault } from '@/database/log'
import * as store from '@/reference/vehicleCheck'
import { CheckConnectionToServer, nullIfSlow } from '@/server/connection'
import { entriesOf, type Entry, type ListName, type Question } from './list'

/** The daily questions about the van. Each step resolves once the fitter is done with it, at once if nothing is due. */
export interface VehicleCheck {
  // The first three run in this order before the home screen shows.
  CheckEndOfDayCompletion: () => Promise<unknown>
  CheckUnsentAnswers: () => Promise<unknown>
  PopulateVehicleCheckList: () => Promise<unknown>
  /** Call it if the end of the day has questions. Once a new day has begun, they are asked for the old one. */
  SetMidnightCheckInterval: (timeToElapse: number) => void
  /** Call it between the last upload and the log-out. */
  ShowEndOfDayQuestions: () => Promise<unknown>
}

export interface Sheet {
  list: ListName
  /** The day that the list is about. */
  date: Date
  /** True if that day is over already. */
  isLate: boolean
  entries: Entry[]
}

/** How the fitter is asked. */
export interface Asks {
  /** Shows a list and resolves to its answers once it is complete. */
  fill: (sheet: Sheet) => Promise<store.VehicleCheckAnswer[]>
  confirm: (text: string, answers?: { yes: string; no: string }) => Promise<boolean>
}

/**
 * Logs a failure, so that whoever waits for the step goes on. It rejects only if the screen was left or the session has
 * ended.
 */
async function runStep(location: string, description: string, work: () => Promise<unknown>) {
  try {
    await work()
  } catch (error) {
    if (isOver(error)) throw error
    if (!(error instanceof Reported))
      void CreateLogEntry({ file: 'home', location, description, details: timedFault(error), code: 0 })
  }
}

const midnight = (date: Date) => new Date(date.getFullYear(), date.getMonth(), date.getDate())

/** The day on which the home screen last opened. */
const signInDate = () => new Date(device.get('signInDate') ?? Date.now())
export const isNewDay = () => midnight(new Date()) > midnight(signInDate())

async function sendPendingAnswers() {
  const answers = await store.GetPendingAnswers()
  if (!answers.length) return
  const token = session.get('sessiontoken')
  const { quality } = await CheckConnectionToServer()
  // The answer can take long, and the fitter has signed out by then. They are not to go out under another's name.
  if (quality === 'ok' && session.get('sessiontoken') === token) await store.SendVehicleCheckAnswers(answers)
}

let lastSend = Promise.resolve()
let unfinishedSends = 0

/** Each send waits for the one before it. Otherwise it would send the same answers again. */
async function sendInTurn() {
  unfinishedSends++
  const sent = lastSend.then(sendPendingAnswers).finally(() => unfinishedSends--)
  lastSend = sent.catch(() => {})
  await sent
}

/** The home screen does not wait for the server, since the answers are stored on the device. */
const sendInBackground = () => void sendInTurn().catch(() => {})

/** Asks the questions of a list and stores the answers. It rejects if they can't be stored, and the fitter is told. */
async function askList(list: ListName, date: Date, questions: Question[], { fill }: Asks, isLate = false) {
  const listFlag = list === 'start' ? 'isStartOfDayAnswer' : 'isEndOfDayAnswer'
  const begunAnswers = await store.GetBegunAnswers(listFlag, midnight(date)).catch(() => [])
  const answers = await fill({ list, date, isLate, entries: entriesOf(questions, begunAnswers) })
  try {
    await store.CacheVehicleChecklistAnswers(answers)
  } catch (error) {
    void alert(useTexts(shellTexts).value.failed)
    throw error
  }
}

export const ShowEndOfDayQuestions = (asks: Asks, isLate = false) =>
  runStep('ShowEndOfDayQuestions', 'Failed to ask the end of day questions', async () => {
    const questions = await store.GetEndOfDayVehicleCheckQuestions()
    if (!questions.length || device.get('show_vehiclecheck_end') !== 'true') return
    if (device.get('endQuestionsAnswered') !== 'false') return
    await askList('end', signInDate(), questions, asks, isLate)
    device.set('endQuestionsAnswered', 'true')
    if (isLate) sendInBackground()
    else await nullIfSlow(sendInTurn())
  })

export const CheckEndOfDayCompletion = (asks: Asks) =>
  runStep('CheckEndOfDayCompletion', 'Error Checking end of day completion', async () => {
    if (!isNewDay()) return
    if (device.get('vehicleCheckStart') === 'false')
      device.set('vehicleCheckStart', device.get('show_vehiclecheck_start') ?? 'false')
    await ShowEndOfDayQuestions(asks, true)
  })

const sendNowQuestion = 'Unsent vehicle check list answers have been found. Do you wish to send this data now?'
const sendLaterQuestion =
  'All unsent answers will attempt to send again upon sending the next set of vehicle check list answers. Do you wish to continue?'

export const CheckUnsentAnswers = ({ confirm }: Asks) =>
  runStep('CheckUnsentAnswers', 'Error getting unsent answers', async () => {
    if (unfinishedSends || !(await store.GetPendingAnswers()).length) return
    while (!(await confirm(sendNowQuestion, { yes: 'Send Now', no: 'Send Later' }))) {
      if (await confirm(sendLaterQuestion)) return
    }
    sendInBackground()
  })

export const PopulateVehicleCheckList = (asks: Asks) =>
  runStep('PopulateVehicleCheckList', 'Failed to populate vehicle checklist', async () => {
    const questions = await store.GetStartOfDayVehicleCheckQuestions()
    if (!questions.length || device.get('show_vehiclecheck_start') !== 'true') return
    if (isNewDay()) device.set('vehicleCheckStart', 'true')
    if (device.get('vehicleCheckStart') !== 'true') return
    await askList('start', new Date(), questions, asks)
    device.set('vehicleCheckStart', 'false')
    device.set('endQuestionsAnswered', 'false')
    // The day has begun, even if the page ends before the home screen opens.
    device.set('signInDate', localDateTimeText())
    sendInBackground()
  })
