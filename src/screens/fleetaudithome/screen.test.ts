// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { found, show } from '~test/page'
import { page } from '@/device/page'
import FleetAuditHome from './FleetAuditHome.vue'

// The list takes 60 seconds but the next screen must open within 5, so the row has to come from
// the device. Resuming waits at most 3 seconds for the server's copy and then goes on without it.
test('an audit of the device is gone on with before a slow server has answered', async () => {
  useBackOffice()
  await rows(`insert into jobs (id, status, jobtypeid, fleetid) values ('7', 9, 4, 100)`)
  await control('answers', { path: '/TabletAPI/GetAllFleetAuditJobs_ForFitter', delay: 60_000 })
  show(FleetAuditHome)
  ;(await found('#table_audit_jobsonhold .button_start')).click()
  await vi.waitFor(() => expect(page.value.screen).toBe('fleetauditmain'), 5000)
})
