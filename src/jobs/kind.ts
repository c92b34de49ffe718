import { JobType } from '@/database/kinds'

/** A vehicle is inspected as one of a fleet's, or on its own. */
export type Inspection = 'audit' | 'individual'

interface Row {
  jobtypeid: number | null
  isIndividualAudit: string | null
}

/** Null for a job that is no inspection. */
export function inspectionOf({ jobtypeid, isIndividualAudit }: Row): Inspection | null {
  if (jobtypeid === JobType.FleetInspection) return 'audit'
  return jobtypeid === JobType.ScheduledWork && isIndividualAudit === 'true' ? 'individual' : null
}
