import { yesOrNo } from '@/database/text'
import {
  SortVehicleQuestionsDescending,
  type GetBegunAnswers,
  type GetStartOfDayVehicleCheckQuestions,
  type VehicleCheckAnswer,
} from '@/reference/vehicleCheck'

export type Question = Awaited<ReturnType<typeof GetStartOfDayVehicleCheckQuestions>>[number]
type BegunAnswer = Awaited<ReturnType<typeof GetBegunAnswers>>[number]

export type ListName = 'start' | 'end'

const NumberType = 1
const Mileage = 3

/** How questions of each type are answered: by a choice of yes or no, or in a field. All other types take either. */
const kinds: Record<number, { choice: boolean; field: 'text' | 'number' | 'mileage' | null }> = {
  0: { choice: false, field: 'text' },
  [NumberType]: { choice: false, field: 'number' },
  2: { choice: true, field: null },
  [Mileage]: { choice: false, field: 'mileage' },
}
export const kindOf = ({ questionType }: Question) => kinds[questionType ?? -1] ?? { choice: true, field: 'text' }

/** A question with what the fitter has given so far. */
export interface Entry {
  question: Question
  chosen: boolean | null
  /** The text of the answer's field, also for a number. */
  text: string
  comment: string
  /** A data URL. */
  photo: string | null
  /** True once the fitter was told that this entry is not complete. */
  marked: boolean
}

const jpeg = 'data:image/jpeg;base64,'

/** The highest order comes first. Answers that were given before the page ended are filled in. */
export const entriesOf = (questions: Question[], begun: readonly BegunAnswer[]): Entry[] =>
  SortVehicleQuestionsDescending(questions).map(question => {
    const answer = begun.find(({ questionId }) => questionId === question.id)
    const image = answer?.answerImage ?? 'null'
    return {
      question,
      chosen: yesOrNo(answer?.answerIsChecked),
      text: answer?.answerText || String(answer?.mileage ?? ''),
      comment: answer?.comment ?? '',
      photo: image === 'null' ? null : jpeg + image,
      marked: false,
    }
  })

const isNumber = (text: string) => text !== '' && Number(text) >= 0

function isAnswered({ question, chosen, text }: Entry): boolean {
  const { choice, field } = kindOf(question)
  if (choice && chosen !== null) return true
  return field === 'text' ? text !== '' : field !== null && isNumber(text)
}

export function missingIn(entry: Entry): 'answer' | 'photo' | null {
  if (!isAnswered(entry)) return 'answer'
  return entry.question.isImageMandatory === 'true' && !entry.photo ? 'photo' : null
}

/** Marks the first entry that is not complete, and gives it. */
export function ValidateFields(entries: readonly Entry[]): Entry | null {
  const first = entries.find(missingIn) ?? null
  if (first) first.marked = true
  return first
}

export function answerOf(
  { question, chosen, text, comment, photo }: Entry,
  list: ListName,
  answerDate: Date,
): VehicleCheckAnswer {
  const isMileage = question.questionType === Mileage
  return {
    questionId: question.id,
    questionType: question.questionType!,
    answerIsChecked: isMileage ? null : chosen,
    answerIsMileage: isMileage,
    mileage: isMileage && isNumber(text) ? Math.trunc(Number(text)) : null,
    answerText: isMileage ? null : text,
    comment,
    answerDate,
    answerImage: photo?.slice(jpeg.length) ?? null,
    answerPending: true,
    isStartOfDayAnswer: list === 'start',
    isEndOfDayAnswer: list === 'end',
  }
}
