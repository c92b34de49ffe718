/*
 * Checks that only type 5 together with the mode "quickInspect" leads to "quickinspect"; another
 * type or mode leads to "job-main".
 */
import { expect, test } from 'vitest'
import { session } from '@/device/stores'
import { jobScreen } from './jobScreen'

test.each([
  ['5', 'quickInspect', 'quickinspect'],
  ['5', 'fullInspect', 'job-main'],
  ['2', 'quickInspect', 'job-main'],
])('a job of type %s in the audit mode %s is worked on at %s', (type, mode, name) => {
  session.set('job_current_type', type)
  session.set('auditType', mode)
  expect(jobScreen()).toBe(name)
})
