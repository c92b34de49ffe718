import { GetRiskForm, judge, type RiskAnswers, type RiskForm } from '@/jobs/riskAssessment'
import { ReplaceAnswers } from '@/reference/riskAssessment'
import { companySettings } from '@/server/companySettings'
import { useDialog } from './dialog'
import type { Screen } from './screen'

/** The risk assessment before work starts. The screen shows `RiskAssessment` while `riskForm.asked` is set. */
export function useRiskAssessment(screen: Screen) {
  /** The answer is true when the fitter saves the form, and false when he gives it up. */
  const riskForm = useDialog<RiskForm, boolean>()

  /**
   * Gives the answers for `QueueRiskAnswers`, which stores them in the transaction that starts the job. They are empty
   * where nothing is asked. Null means that work must not start: the fitter has given up, or was told that he has not
   * passed. Give the id of a job that the device has: it keeps the answers of each attempt, and the form opens with
   * them.
   */
  async function assessRisks(jobTypeId: number, jobId?: string): Promise<RiskAnswers | null> {
    const form = companySettings().RiskAssessmentEnabled ? await GetRiskForm(jobTypeId, jobId) : null
    if (!form) return []
    const isSaved = await riskForm.ask(form)
    const { isPassed, answers } = judge(form)
    if (jobId !== undefined) await ReplaceAnswers(jobId, answers)
    if (!isSaved) return null
    if (isPassed) return answers
    await screen.alert('Unable to start job until risk assessment is passed.')
    return null
  }

  return { riskForm, assessRisks }
}
