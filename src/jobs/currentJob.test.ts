/*
 * Sets the session keys by hand and checks what `currentJob` and `jobScreen` derive from them,
 * then follows the way back from an inspection to its audit.
 */
import { expect, test } from 'vitest'
import { session } from '@/device/stores'
import { currentJob, jobScreen, openJob, returnToAudit } from './currentJob'

// Type 5 is an audit inspection with or without the flag, type 2 needs the flag, and type 1
// ignores it.
test.each([
  ['5', null, 'audit'],
  ['5', 'true', 'audit'],
  ['2', 'true', 'individual'],
  ['2', null, null],
  ['1', 'true', null],
])('a job of type %s, individual: %s, is inspected as %s', (type, individual, inspection) => {
  session.set('job_current_type', type)
  if (individual) session.set('individualAudit', individual)
  expect(currentJob().inspection).toBe(inspection)
})

test.each([
  ['5', 'quickInspect', 'quickinspect'],
  ['5', 'fullInspect', 'job-main'],
  ['2', 'quickInspect', 'job-main'],
])('a job of type %s in the audit mode %s is worked on at %s', (type, mode, name) => {
  session.set('job_current_type', type)
  session.set('auditType', mode)
  expect(jobScreen()).toBe(name)
})

test('behind an inspection its audit is in hand again, and nothing of the inspection stays', () => {
  // This comes before `vehicledata` is set, because opening another job removes that key and the
  // check below would prove nothing.
  openJob('9', 5)
  session.set('parentjobid', '840000')
  session.set('vehicledata', '{"vehicleId":"10"}')
  session.set('auditType', 'quickInspect')
  returnToAudit()
  expect(currentJob()).toEqual({ id: '840000', type: 4, inspection: null, audit: '840000', vehicle: null })
  expect(session.get('auditType')).toBeNull()
})
