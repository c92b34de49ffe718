/*
 * Turns the stored answers of a queued job into one request, and passes their deletion on with the
 * outcome instead of doing it itself.
 */
import { device, session } from '@/device/stores'
import { isSet, wholeNumber } from '@/database/text'
import { DeleteRiskAssessmentAnswersByJobId, GetAnswersByJobId } from '@/reference/riskAssessment'
import { SendRiskAssessmentAnswers, type RiskAssessmentAnswer } from '@/server/questionnaires'
import { taken, type Outcome, type QueuedItem } from './outcome'

/**
 * Keeps "not answered" apart from "no": 'true' gives true, 'false' gives false, and a value that
 * is not set gives null.
 */
const readChoice = (stored: string | null) => (isSet(stored) ? stored === 'true' : null)

export async function ProcessRiskAssessmentAnswers({ jobid }: QueuedItem): Promise<Outcome> {
  const jobId = jobid!
  const answers = (await GetAnswersByJobId(jobId)).map((answer): RiskAssessmentAnswer => ({
    RiskAssessmentAnswerId: 0,
    QuestionId: answer.questionId!,
    QuestionType: answer.questionType!,
    QuestionIsParent: answer.questionIsParent === 'true',
    JobId: jobId,
    IsYesSelected: readChoice(answer.isYesSelected),
    RiskReductionAction: answer.riskReductionAction || null,
    IsRiskReduced: readChoice(answer.isRiskReduced),
    UserId: wholeNumber(device.get('userid')),
    CompanyId: wholeNumber(session.get('usercompanyid')),
  }))
  // If this rejects, no outcome is returned and the deletion is never passed on, so the answers
  // stay stored.
  await SendRiskAssessmentAnswers(answers)
  return taken(tx => DeleteRiskAssessmentAnswersByJobId(jobId, tx))
}
