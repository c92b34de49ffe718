import { isSet } from '@/database/text'

type Stored = string | number | null
type Time = 'starttime' | 'completedtime'

/** When work was done, as the fields have it, and what is wrong in them. */
export interface SignOff {
  /** Local, without a zone; empty while it is not given. */
  starttime: string
  completedtime: string
  totalminutesworked: string
  /** The fitter enters the total himself. */
  isOverridden: boolean
  /** He has said that it is not right. */
  isDoubted: boolean
  /** The work ends before it begins. */
  isReversed: boolean
  /** No time may be later than now. */
  isUntilNow: boolean
  /** Those that are. */
  future: Time[]
  /** Fields in error. A save judges them anew. */
  marks: Set<string>
}

const times: Time[] = ['starttime', 'completedtime']

/** From here on the fitter is asked whether it is right. */
const manyMinutes = 180

const momentOf = (time: number) => new Date(time).toLocaleString('sv').slice(0, 16).replace(' ', 'T')
const timeOf = (moment: string) => (moment ? new Date(moment).getTime() : null)

const minutesBetween = ({ starttime, completedtime }: SignOff) =>
  starttime && completedtime ? (timeOf(completedtime)! - timeOf(starttime)!) / 60_000 : null

/** Gives whether the two times can be. */
export function compareTimes(signOff: SignOff): boolean {
  signOff.isReversed = (minutesBetween(signOff) ?? 0) < 0
  signOff.future = signOff.isUntilNow ? times.filter(time => (timeOf(signOff[time]) ?? 0) > Date.now()) : []
  const canBe = !signOff.isReversed && !signOff.future.length
  if (!canBe) times.forEach(time => signOff.marks.add(time))
  return canBe
}

export function changeTotal(signOff: SignOff, total: string) {
  signOff.totalminutesworked = total
  signOff.isDoubted = false
  if (Number(total) < 0) signOff.marks.add('totalminutesworked')
  else signOff.marks.delete('totalminutesworked')
}

function computeTotal(signOff: SignOff) {
  const minutes = minutesBetween(signOff)
  if (minutes === null) return
  const total = compareTimes(signOff) ? minutes : 0
  if (!signOff.isOverridden) changeTotal(signOff, String(total))
}

export function changeTime(signOff: SignOff, field: Time, moment: string) {
  signOff[field] = moment
  signOff.isReversed = false
  signOff.future = []
  for (const time of times) if (signOff[time]) signOff.marks.delete(time)
  computeTotal(signOff)
}

export function override(signOff: SignOff, isOverridden: boolean) {
  signOff.isOverridden = isOverridden
  signOff.isDoubted = false
  if (!isOverridden) computeTotal(signOff)
}

/** A filled field is no longer marked once the fitter leaves it, unless the two times still can't be. */
export function leaveField(signOff: SignOff, field: string, text: string) {
  if (text && !((signOff.isReversed || signOff.future.length) && times.includes(field as Time))) signOff.marks.delete(field)
}

/** Marks the fields without a text; gives whether all have one. */
export function markEmpty(signOff: SignOff, fields: Record<string, string>): boolean {
  const empty = Object.keys(fields).filter(field => !fields[field])
  empty.forEach(field => signOff.marks.add(field))
  return !empty.length
}

export const needsConfirmation = ({ totalminutesworked }: SignOff) => Number(totalminutesworked) >= manyMinutes

export function confirmTotal(signOff: SignOff, isRight: boolean) {
  signOff.isDoubted = !isRight
}

/** A stored total holds, whatever the times say; work that was not completed yet is completed now. */
export function openSignOff(stored: { starteddate: Stored; completeddate: Stored; totalminutesworked: Stored }, isUntilNow = false): SignOff {
  const signOff: SignOff = {
    starttime: '', completedtime: '', totalminutesworked: '', isOverridden: false, isDoubted: false, isReversed: false,
    isUntilNow, future: [], marks: new Set(),
  }
  const started = Number(stored.starteddate)
  const completed = Number(stored.completeddate)
  if (started) signOff.starttime = momentOf(started)
  if (completed) signOff.completedtime = momentOf(completed)
  else changeTime(signOff, 'completedtime', momentOf(Date.now()))
  if (isSet(stored.totalminutesworked)) changeTotal(signOff, String(stored.totalminutesworked))
  return signOff
}

/** As the job's row has them. */
export const timesOf = ({ starttime, completedtime, totalminutesworked }: SignOff) => ({
  starteddate: timeOf(starttime),
  completeddate: timeOf(completedtime),
  totalminutesworked: totalminutesworked ? Number(totalminutesworked) : null,
})
