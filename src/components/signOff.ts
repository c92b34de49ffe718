import { encodeText, isSet } from '@/database/text'
import { session } from '@/device/stores'
import { timeOrNull } from '@/server/jobs'

type Stored = string | number | null
type Time = 'starttime' | 'completedtime'

/** The fields that say when the work was done and by whom, and what is wrong in them. */
export interface SignOff {
  /** Local time without a zone, as the input has it. Empty while none is entered. */
  starttime: string
  completedtime: string
  totalminutesworked: string
  /** The fitter enters the total himself. */
  isOverridden: boolean
  /** The fitter has said that the total is not right. */
  isDoubted: boolean
  /** The work ends before it begins. */
  isReversed: boolean
  /** No time may be later than now. */
  isUntilNow: boolean
  /** The times that are later than now, where that is not allowed. */
  future: Time[]
  fittersname: string
  /** A PNG as a data URL. Null while the pad is blank. */
  fitterssig: string | null
  /** The names of the fields in error. Each save checks them again. */
  marks: Set<string>
}

const times: Time[] = ['starttime', 'completedtime']

/** From this total on the fitter is asked whether it is right. */
const manyMinutes = 180

const momentOf = (time: number) => new Date(time).toLocaleString('sv').slice(0, 16).replace(' ', 'T')
const timeOf = (moment: string) => (moment ? new Date(moment).getTime() : null)

const minutesBetween = ({ starttime, completedtime }: SignOff) =>
  starttime && completedtime ? (timeOf(completedtime)! - timeOf(starttime)!) / 60_000 : null

/** Marks both times if they can't be right, and tells whether they can. */
function compareTimes(signOff: SignOff): boolean {
  signOff.future = signOff.isUntilNow ? times.filter(time => (timeOf(signOff[time]) ?? 0) > Date.now()) : []
  signOff.isReversed = !signOff.future.length && (minutesBetween(signOff) ?? 0) < 0
  const isPossible = !signOff.isReversed && !signOff.future.length
  for (const time of times) {
    if (!isPossible) signOff.marks.add(time)
    else if (signOff[time]) signOff.marks.delete(time)
  }
  return isPossible
}

export function changeTotal(signOff: SignOff, total: string) {
  signOff.totalminutesworked = total
  signOff.isDoubted = false
  if (Number(total) < 0) signOff.marks.add('totalminutesworked')
  else signOff.marks.delete('totalminutesworked')
}

function computeTotal(signOff: SignOff) {
  const isPossible = compareTimes(signOff)
  const minutes = minutesBetween(signOff)
  if (minutes !== null && !signOff.isOverridden) changeTotal(signOff, String(isPossible ? minutes : 0))
}

export function changeTime(signOff: SignOff, field: Time, moment: string) {
  signOff[field] = moment
  computeTotal(signOff)
}

/**
 * Call it when a save begins. A time that was still to come when it was entered can be past by now, and the total then
 * follows from it.
 */
export function checkTimes(signOff: SignOff): boolean {
  if (signOff.future.length) computeTotal(signOff)
  return compareTimes(signOff)
}

export function override(signOff: SignOff, isOverridden: boolean) {
  signOff.isOverridden = isOverridden
  signOff.isDoubted = false
  if (!isOverridden) computeTotal(signOff)
}

/** Takes the mark off a filled field when the fitter leaves it. The two times keep theirs while they can't be right. */
export function leaveField(signOff: SignOff, field: string, text: string) {
  if (text && !((signOff.isReversed || signOff.future.length) && times.includes(field as Time)))
    signOff.marks.delete(field)
}

/** Marks the empty fields among those of every sign-off and `others`, and tells whether all are filled. */
export function markEmpty(signOff: SignOff, others: Record<string, string> = {}): boolean {
  const { starttime, completedtime, totalminutesworked, fittersname } = signOff
  const fields: Record<string, string> = {
    starttime,
    completedtime,
    totalminutesworked,
    fittersname: fittersname.trim(),
    ...others,
  }
  const empty = Object.keys(fields).filter(field => !fields[field])
  empty.forEach(field => signOff.marks.add(field))
  return !empty.length
}

/** Tells whether the text can be an e-mail address. It may be empty, as none is needed. */
export const isAddress = (text: string) => !text || text.includes('@')

/** Marks the field if its text can't be an e-mail address, and tells whether it can. */
export function markAddress(signOff: SignOff, field: string, address: string): boolean {
  const isRight = isAddress(address)
  if (isRight) signOff.marks.delete(field)
  else signOff.marks.add(field)
  return isRight
}

export const needsConfirmation = ({ totalminutesworked }: SignOff) => Number(totalminutesworked) >= manyMinutes

export function confirmTotal(signOff: SignOff, isRight: boolean) {
  signOff.isDoubted = !isRight
}

/** The columns of a job with which its sign-off begins. */
export const signOffColumns = [
  'starteddate',
  'completeddate',
  'totalminutesworked',
  'fittername',
  'fittersignatureimage',
] as const

type StoredSignOff = Record<'starteddate' | 'completeddate' | 'totalminutesworked', Stored> &
  Record<'fittername' | 'fittersignatureimage', string | null>

/**
 * Fills the form from what is stored. A stored total stays, whatever the times say. Work without a stored end is
 * completed now.
 */
export function openSignOff(stored: StoredSignOff, isUntilNow = false): SignOff {
  const signOff: SignOff = {
    starttime: '',
    completedtime: '',
    totalminutesworked: '',
    isOverridden: false,
    isDoubted: false,
    isReversed: false,
    isUntilNow,
    future: [],
    fittersname: stored.fittername ?? session.get('username') ?? '',
    fitterssig: stored.fittersignatureimage || null,
    marks: new Set(),
  }
  const started = timeOrNull(Number(stored.starteddate))
  const completed = timeOrNull(Number(stored.completeddate))
  if (started) signOff.starttime = momentOf(started)
  if (completed) signOff.completedtime = momentOf(completed)
  else changeTime(signOff, 'completedtime', momentOf(Date.now()))
  if (isSet(stored.totalminutesworked)) changeTotal(signOff, String(stored.totalminutesworked))
  return signOff
}

/** Gives the sign-off as the job's row stores it. */
export const storedSignOff = ({ starttime, completedtime, totalminutesworked, fittersname, fitterssig }: SignOff) => ({
  starteddate: timeOf(starttime),
  completeddate: timeOf(completedtime),
  totalminutesworked: totalminutesworked ? Number(totalminutesworked) : null,
  fittername: encodeText(fittersname),
  fittersignatureimage: fitterssig,
  signaturestimestamp: Date.now(),
})
