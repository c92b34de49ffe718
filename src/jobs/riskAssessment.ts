import { database, transaction, type Queries } from '@/database/connection'
import type { Flag } from '@/database/schema/columns'
import {
  GetAnswersByJobId,
  GetParentRiskAssessmentQuestionsByTypeAndJobType,
  PopulateRiskAssessmentChildQuestions,
  ReplaceAnswers,
  RiskAssessmentQuestionsExist,
  type Answer,
} from '@/reference/riskAssessment'
import { AddQueueItem } from '@/upload/queue'

export interface RiskQuestion {
  id: number
  text: string
  isMandatory: boolean
  isYesValid: boolean
  isNoValid: boolean
  /** Null is not answered yet. */
  answer: boolean | null
  /** Shown while the answer is yes. They keep their own answers meanwhile. */
  followUps: RiskQuestion[]
}

/** What the fitter says of a hazard that is there. */
interface PresentHazard {
  action: string
  isReduced: boolean | null
}

/** The form that stands in front of the start of work. */
export interface RiskForm {
  questions: RiskQuestion[]
  hazards: { id: number; text: string }[]
  /** By the hazard's id, in the order in which they were ticked. */
  present: Map<number, PresentHazard>
}

/** Not of a job yet: one that the fitter makes has its id only when it is stored. */
export type RiskAnswers = Omit<Answer, 'jobId'>[]

const choiceOf = (stored: Flag | null) => (stored === null ? null : stored === 'true')

interface StoredQuestion {
  questionId: number | null
  questionContent: string | null
  isMandatory: Flag | null
  isYesValid: Flag | null
  isNoValid: Flag | null
  childQuestions?: StoredQuestion[]
}

const unanswered = ({
  questionId,
  questionContent,
  isMandatory,
  isYesValid,
  isNoValid,
  childQuestions = [],
}: StoredQuestion): RiskQuestion => ({
  id: questionId!,
  text: questionContent ?? '',
  isMandatory: isMandatory === 'true',
  isYesValid: isYesValid === 'true',
  isNoValid: isNoValid === 'true',
  answer: null,
  followUps: childQuestions.map(unanswered),
})

/** A question comes before its follow-ups, which are taken back only where they show. */
function takeBack({ questions, hazards, present }: RiskForm, stored: Awaited<ReturnType<typeof GetAnswersByJobId>>) {
  for (const {
    questionId,
    questionType,
    questionIsParent,
    isYesSelected,
    riskReductionAction,
    isRiskReduced,
  } of stored) {
    if (questionType === 2) {
      const hazard = hazards.find(({ id }) => id === questionId)
      if (hazard) present.set(hazard.id, { action: riskReductionAction ?? '', isReduced: choiceOf(isRiskReduced) })
    } else {
      const shown =
        questionIsParent === 'true'
          ? questions
          : questions.flatMap(({ answer, followUps }) => (answer ? followUps : []))
      const question = shown.find(({ id }) => id === questionId)
      if (question) question.answer = choiceOf(isYesSelected)
    }
  }
}

/** Null where nothing is asked before a job of this type. With the job's id it has the answers that were stored for the job. */
export async function GetRiskForm(jobTypeId: number, jobId?: string): Promise<RiskForm | null> {
  if (!(await RiskAssessmentQuestionsExist(jobTypeId))) return null
  const questions = await PopulateRiskAssessmentChildQuestions(
    await GetParentRiskAssessmentQuestionsByTypeAndJobType(1, jobTypeId),
  )
  const hazards = await GetParentRiskAssessmentQuestionsByTypeAndJobType(2, jobTypeId)
  const form: RiskForm = {
    questions: questions.map(unanswered),
    hazards: hazards.map(({ questionId, questionContent }) => ({ id: questionId!, text: questionContent ?? '' })),
    present: new Map(),
  }
  // The log knows of answers that can't be read; they are given anew.
  if (jobId !== undefined) takeBack(form, await GetAnswersByJobId(jobId).catch(() => []))
  return form
}

const isAccepted = ({ answer, isYesValid, isNoValid }: RiskQuestion) =>
  answer ? isYesValid : answer === false && isNoValid

/** One that takes both answers, or neither, holds nobody up. */
const isPassed = (question: RiskQuestion) =>
  !question.isMandatory || question.isYesValid === question.isNoValid || isAccepted(question)

/** One that takes neither answer wants a yes all the same. */
const isFollowUpPassed = (question: RiskQuestion) =>
  !question.isMandatory || (question.isYesValid || question.isNoValid ? isAccepted(question) : question.answer === true)

/** Only a yes that the question need not have has follow-ups that count. */
const countedFollowUps = ({ isMandatory, isYesValid, isNoValid, answer, followUps }: RiskQuestion) =>
  isMandatory && isYesValid && isNoValid && answer ? followUps : []

const recordOf = ({ id, answer }: RiskQuestion, questionIsParent: boolean) =>
  ({ questionId: id, questionType: 1, questionIsParent, isYesSelected: answer }) as const

/** Whether work may start, and what is stored of the form. */
export function judge({ questions, present }: RiskForm): { isPassed: boolean; answers: RiskAnswers } {
  const hazards = [...present].map(
    ([questionId, { action, isReduced }]) =>
      ({
        questionId,
        questionType: 2,
        questionIsParent: true,
        riskReductionAction: action,
        isRiskReduced: isReduced,
      }) as const,
  )
  return {
    isPassed:
      questions.every(isPassed) &&
      questions.flatMap(countedFollowUps).every(isFollowUpPassed) &&
      hazards.every(({ riskReductionAction, isRiskReduced }) => riskReductionAction !== '' && isRiskReduced),
    answers: [
      ...questions.flatMap(question => [
        recordOf(question, true),
        ...countedFollowUps(question).map(followUp => recordOf(followUp, false)),
      ]),
      ...hazards,
    ],
  }
}

/** Joins the transaction that starts the job; for one that the fitter makes, after the job itself is queued. */
export const QueueRiskAnswers = (jobId: string, answers: RiskAnswers, on: Queries = database) =>
  transaction(async tx => {
    if (!answers.length) return
    await ReplaceAnswers(jobId, answers, tx)
    await AddQueueItem({ type: 'riskAssessmentAnswers', jobId, itemId: 0 }, tx)
  }, on)
