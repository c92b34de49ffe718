import { beforeEach, expect, test } from 'vitest'
import { answers, asked, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { prompts } from '@/device/prompts'
import { device } from '@/device/stores'
import { currentJob, returnToAudit } from '@/jobs/currentJob'
import { DeleteCompletedJobs_ByDateCompleted } from '@/jobs/retention'
import { completeAuditInspection } from '@/screens/quickinspect/inspection'
import { UploadQueue_ReleaseAllItems } from '@/upload/queue'
import { UploadCachedData } from '@/upload/run'
import { cancelAudit, completeAudit, pauseAudit } from './closing'
import { NewParentJobCall, ResumeInspection, startInspection } from './start'
import { GetVehiclesByLocation } from './vehicles'

const path = {
  make: '/TabletAPI/InitiateTabletJob',
  link: '/KorvelAPI/SetParentJobId',
  push: '/TabletAPI/CompleteOrPauseJob',
  cancel: '/KorvelAPI/CancelJob',
  details: '/TabletAPI/GetJobDetails_ForJobId',
  allocation: '/KorvelAPI/JobAllocationCheck',
}
const run = () => UploadCachedData(async () => true)
const releaseAndRun = async () => {
  await UploadQueue_ReleaseAllItems()
  await run()
}
const auditId = () => currentJob().audit!
const order = (path: string, answer = {}) => control('answers', { path, ...answer })
const statuses = async () =>
  Object.fromEntries(
    await rows(`select iif(jobtypeid = 4, 'audit', vehicleid), status from jobs order by jobtypeid, rowid`),
  ) as object
const waiting = async () => (await rows('select type from uploadqueue order by id')).flat()
const pushed = async () =>
  (await asked()).filter(asked => asked.path === path.push).map(({ body }) => (body as { jobId: string }).jobId)

async function finishInspection() {
  await rows(`insert into workitems (jobid, workitemtypeid, wheelposition) values (?, 27, 'A1')`, currentJob().id)
  await completeAuditInspection({ rows: [], photos: [] })
  returnToAudit()
}
async function inspect(vehicleId: string) {
  await startInspection(vehicleId, 'quickinspect')
  await finishInspection()
}
const rowOf = async (vehicleId: string) => {
  const { inspected, unfinished } = (await GetVehiclesByLocation(auditId()))!.find(({ id }) => id === vehicleId)!
  return { inspected: inspected !== null, unfinished: unfinished !== null }
}

/** It is signed, and the server knows it. */
beforeEach(async () => {
  useBackOffice()
  device.set('userid', '77')
  await rows(
    `insert into cache_vehicledata (id, vrm, fleetid, locationid) values ('10001', 'A1', 100, 12), ('10002', 'B2', 100, 12)`,
  )
  await NewParentJobCall({ fleetId: 100, locationId: 12, location: 'Yard' }, [])
  await rows(`update jobs set signaturestimestamp = 1, fittersignatureimage = 'data:'`)
  await run()
})

test.each([
  ['make', 503],
  ['link', 500],
] as const)(
  'an audit is completed on the server after its inspections: %s is answered %i once',
  async (call, status) => {
    await inspect('10001')
    await order(path[call], { status, times: 1 })
    await completeAudit(auditId())
    const audit = auditId()
    const sent: string[] = []
    for (let runs = 0; runs < 3; runs++) {
      await run()
      const now = await pushed()
      if (runs === 0) expect(now).not.toContain(audit)
      sent.push(...now)
    }
    expect([sent.length, sent[1], await statuses(), await waiting()]).toEqual([2, audit, { audit: 12, 10001: 12 }, []])
  },
)

test.each([
  [500, 'Please check its inspections and try resending.'],
  [403, 'Please tell the office.'],
])(
  'whatever of an audit the server refuses (%i), the fitter reads once which audit is on hold again, and can delete it',
  async (status, advice) => {
    await inspect('10001')
    await inspect('10002')
    await completeAudit(auditId())
    await order(path.push, { status })
    if (status === 403) {
      for (const other of [path.details, path.cancel]) await order(other, { status })
      await order(path.allocation, { body: false })
    }
    await run()
    await run()
    const text = expect.stringMatching(new RegExp(`Audit!? .VantroID: ${auditId()}[^]*${advice}$`)) as string
    expect(prompts).toMatchObject([{ text }])
    expect(await statuses()).toEqual({ audit: 9, 10001: 9, 10002: 9 })
    await cancelAudit(auditId())
    await run()
    expect([await statuses(), await waiting(), prompts.length]).toEqual([{}, [], 1])
  },
)

test('an audit of which somebody else has got an inspection is completed without it, and the fitter reads so once', async () => {
  await inspect('10001')
  await inspect('10002')
  await run()
  await pauseAudit(auditId())
  const [[given]] = (await rows(`select id from jobs where vehicleid = '10001'`)) as [[string]]
  await completeAudit(auditId())
  // The paused copies come first, and say nothing.
  await order(path.push, { status: 403, times: 4 })
  await run()
  await run()
  expect([await statuses(), await waiting()]).toEqual([{ audit: 12, 10001: 12, 10002: 12 }, []])
  expect(prompts).toMatchObject([{ text: expect.stringContaining(`Inspection (VantroID: ${given}) is no`) as string }])
})

test('where the server makes no inspection of an audit, the fitter reads once which audit waits', async () => {
  await inspect('10001')
  await inspect('10002')
  await order(path.make, { status: 500 })
  await run()
  expect(prompts).toMatchObject([{ text: expect.stringMatching(`for audit ${auditId()}$`) as string }])
})

test('an inspection that the server refuses to make brings its audit back, and both end anew', async () => {
  await inspect('10001')
  await run()
  await inspect('10002')
  await completeAudit(auditId())
  await order(path.make, { status: 400 })
  await run()
  expect([await statuses(), (await pushed()).length]).toEqual([{ audit: 11, 10001: 12, 10002: 11 }, 1])
  await releaseAndRun()
  expect([await statuses(), await waiting()]).toEqual([{ audit: 9, 10001: 12, 10002: 9 }, ['PendingNewJob']])
  expect([await rowOf('10001'), await rowOf('10002')]).toEqual([
    { inspected: true, unfinished: false },
    { inspected: true, unfinished: true },
  ])
  await order(path.make)
  await completeAudit(auditId())
  await releaseAndRun()
  expect([await statuses(), (await pushed()).at(-1), await waiting()]).toEqual([
    { audit: 12, 10001: 12, 10002: 12 },
    auditId(),
    [],
  ])
})

test('an inspection that the server refuses to make keeps its work, also where its audit was made without a signal', async () => {
  await NewParentJobCall({ fleetId: 100, locationId: 12, location: 'Yard' }, [])
  await inspect('10001')
  await order(path.make, { status: 400 })
  await order(path.make, { times: 1 })
  await run()
  expect(await rows('select wheelposition from jobs join workitems on jobid = jobs.id')).toEqual([['A1']])
  expect(await rowOf('10001')).toMatchObject({ inspected: true })
})

test('a refused inspection is unfinished from the moment that it is resumed until it is completed again', async () => {
  await inspect('10001')
  await completeAudit(auditId())
  await order(path.push, { status: 400 })
  await run()
  await pauseAudit(auditId())
  expect(await rowOf('10001')).toEqual({ inspected: true, unfinished: true })
  await ResumeInspection('10001')
  returnToAudit()
  expect([await rowOf('10001'), await completeAudit(auditId())]).toEqual([
    { inspected: false, unfinished: true },
    'notAllInspected',
  ])
  await ResumeInspection('10001')
  await finishInspection()
  await pauseAudit(auditId())
  expect(await rowOf('10001')).toEqual({ inspected: true, unfinished: false })
})

test('a deleted audit whose inspection the server does not cancel is there again, and is deleted anew', async () => {
  await inspect('10001')
  await inspect('10002')
  await cancelAudit(auditId())
  await order(path.cancel, { status: 400, times: 1 })
  await run()
  expect(prompts).toMatchObject([{ text: expect.stringContaining('Please try again later.') as string }])
  expect([await statuses(), await waiting()]).toEqual([{ audit: 9, 10001: 9 }, []])
  await cancelAudit(auditId())
  await run()
  expect([await statuses(), await waiting()]).toEqual([{}, []])
})

test('an inspection that the server has completed can not be cancelled any more, and does not keep its audit', async () => {
  await inspect('10001')
  await rows(`update jobs set status = 12 where jobtypeid = 5`)
  await cancelAudit(auditId())
  await answers(path.details, { jobStatusId: 12 })
  await order(path.cancel, { status: 409 })
  await run()
  expect([await statuses(), await waiting()]).toEqual([{}, []])
})

test.each(['before', 'after'])(
  'the office cancels an audit: an inspection refused %s that goes with it, once the others are sent',
  async when => {
    await inspect('10001')
    await order(path.make, { status: 400 })
    if (when === 'before') await run()
    await pauseAudit(auditId())
    await answers(path.details, { jobStatusId: 15 })
    await run()
    await run()
    expect([await statuses(), await waiting(), await rows('select id from pending_newjobs')]).toEqual([{}, [], []])
  },
)

test('the office completes an audit: with an inspection that the server refuses it stays on hold', async () => {
  await inspect('10001')
  await pauseAudit(auditId())
  await order(path.push, { status: 400 })
  await answers(path.details, { jobStatusId: 9 }, { jobStatusId: 13 })
  await run()
  expect(await statuses()).toEqual({ audit: 9, 10001: 9 })
})

test('audits and inspections are cleared away together', async () => {
  const old = Date.now() - 3 * 86_400_000
  const left = async () => {
    await DeleteCompletedJobs_ByDateCompleted()
    return statuses()
  }
  await inspect('10001')
  await inspect('10002')
  await rows('delete from uploadqueue')
  await rows(`update jobs set status = 12, synced = 'true', sentdate = ?`, old)
  await rows(`update jobs set status = 9 where jobtypeid = 4`)
  const all = { audit: 9, 10001: 12, 10002: 12 }
  expect(await left()).toEqual(all)
  await rows(`update jobs set status = 12`)
  await rows(
    `insert into uploadqueue (jobid, type, holdinqueue) select id, 'SetInspectionAuditId', 'false' from jobs where vehicleid = '10001'`,
  )
  expect(await left()).toEqual({ ...all, audit: 12 })
  await rows('delete from uploadqueue')
  expect(await left()).toEqual({})
})
