import { database, transaction, type Queries } from '@/database/connection'
import type { Flag } from '@/database/schema/columns'
import { yesOrNo } from '@/database/text'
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
  /** Null means not answered yet. */
  answer: boolean | null
  /** Shown only while the answer is yes. They keep their own answers while they are hidden. */
  followUps: RiskQuestion[]
}

/** What the fitter has entered for a hazard that he has ticked. */
interface PresentHazard {
  action: string
  isReduced: boolean | null
}

/** The form that the fitter fills in before he starts to work. */
export interface RiskForm {
  questions: RiskQuestion[]
  hazards: { id: number; text: string }[]
  /** Keyed by the hazard's id, in the order in which the fitter has ticked them. */
  present: Map<number, PresentHazard>
}

/** Answers without a job's id: a job that the fitter makes gets its id only when it is stored. */
export type RiskAnswers = Omit<Answer, 'jobId'>[]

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

/** Puts stored answers back into the form. Follow-ups get theirs only where they are shown. */
function restoreAnswers(
  { questions, hazards, present }: RiskForm,
  stored: Awaited<ReturnType<typeof GetAnswersByJobId>>,
) {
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
      if (hazard) present.set(hazard.id, { action: riskReductionAction ?? '', isReduced: yesOrNo(isRiskReduced) })
    } else {
      const shown =
        questionIsParent === 'true'
          ? questions
          : questions.flatMap(({ answer, followUps }) => (answer ? followUps : []))
      const question = shown.find(({ id }) => id === questionId)
      if (question) question.answer = yesOrNo(isYesSelected)
    }
  }
}

/** Gives the form, or null where jobs of this type have none. With a job's id it has the stored answers of that job. */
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
  // If the answers can't be read, the fitter gives them again.
  if (jobId !== undefined) restoreAnswers(form, await GetAnswersByJobId(jobId).catch(() => []))
  return form
}

const isAccepted = ({ answer, isYesValid, isNoValid }: RiskQuestion) =>
  answer ? isYesValid : answer === false && isNoValid

/** A question for which both answers are valid, or neither is, lets every fitter pass. */
const isPassed = (question: RiskQuestion) =>
  !question.isMandatory || question.isYesValid === question.isNoValid || isAccepted(question)

/** A follow-up for which neither answer is valid still needs a yes. */
const isFollowUpPassed = (question: RiskQuestion) =>
  !question.isMandatory || (question.isYesValid || question.isNoValid ? isAccepted(question) : question.answer === true)

/** Follow-ups count only where yes was a free choice. */
const countedFollowUps = ({ isMandatory, isYesValid, isNoValid, answer, followUps }: RiskQuestion) =>
  isMandatory && isYesValid && isNoValid && answer ? followUps : []

const recordOf = ({ id, answer }: RiskQuestion, questionIsParent: boolean) =>
  ({ questionId: id, questionType: 1, questionIsParent, isYesSelected: answer }) as const

/** Tells whether the work may start, and gives the answers to store. */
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

/** Call it in the transaction that starts the job. A job that the fitter makes has to be queued before its answers. */
export const QueueRiskAnswers = (jobId: string, answers: RiskAnswers, on: Queries = database) =>
  transaction(async tx => {
    if (!answers.length) return
    await ReplaceAnswers(jobId, answers, tx)
    await AddQueueItem({ type: 'riskAssessmentAnswers', jobId, itemId: 0 }, tx)
  }, on)
