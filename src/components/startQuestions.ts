import type { RiskAnswers } from '@/jobs/riskAssessment'
import { IsFleetOnStop } from '@/reference/fleets'
import { useRiskAssessment } from './riskAssessment'
import type { Screen } from './screen'

/** The text is English in every language. */
export const confirmOnStop = (screen: Screen) =>
  screen.confirm('This fleet is currently on stop. Are you sure you want to continue?', {
    name: 'fleet_onstop',
    yes: 'Yes',
    no: 'No',
  })

/** Asks what has to be answered before a job is made. The screen shows it by `StartQuestions`. */
export function useStartQuestions(screen: Screen) {
  const { riskForm, assessRisks } = useRiskAssessment(screen)

  /**
   * Gives the answers that are stored with the job. Null means that it must not start, or that the fitter does not want
   * it to.
   */
  async function ask(fleetId: number | null, jobTypeId: number): Promise<RiskAnswers | null> {
    if ((await IsFleetOnStop(fleetId)) && !(await confirmOnStop(screen))) return null
    return assessRisks(jobTypeId)
  }

  return { riskForm, ask }
}
