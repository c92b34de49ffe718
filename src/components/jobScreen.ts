import type { ScreenName } from '@/device/page'
import { session } from '@/device/stores'
import { JobType } from '@/database/kinds'

/** Where the current job is worked on: its other screens lead back there. */
export const jobScreen = (): ScreenName =>
  Number(session.get('job_current_type')) === JobType.FleetInspection && session.get('auditType') === 'quickInspect' ? 'quickinspect' : 'job-main'
