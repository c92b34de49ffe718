import { JobType } from '@/database/kinds'

/** A vehicle is inspected in the audit of its fleet, or individually. */
export type Inspection = 'audit' | 'individual'

interface Row {
  jobtypeid: number | null
  isIndividualAudit: string | null
}

export function inspectionOf({ jobtypeid, isIndividualAudit }: Row): Inspection | null {
  if (jobtypeid === JobType.FleetInspection) return 'audit'
  return jobtypeid === JobType.ScheduledWork && isIndividualAudit === 'true' ? 'individual' : null
}
