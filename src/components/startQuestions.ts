import type { RiskAnswers } from '@/jobs/riskAssessment'
import { IsFleetOnStop } from '@/reference/fleets'
import { useDialog } from './dialog'
import { useRiskAssessment } from './riskAssessment'
import type { Screen } from './screen'

/** What is asked before a job is made. The screen shows them by `StartQuestions`. */
export function useStartQuestions(screen: Screen) {
  const { riskForm, assessRisks } = useRiskAssessment(screen)
  const onStop = useDialog<true, boolean>()

  /** Gives what is stored with the job; null where it must not start, or is not to. */
  async function ask(fleetId: number | null, jobTypeId: number): Promise<RiskAnswers | null> {
    if ((await IsFleetOnStop(fleetId)) && !(await onStop.ask(true))) return null
    return assessRisks(jobTypeId)
  }

  return { onStop, riskForm, ask }
}
