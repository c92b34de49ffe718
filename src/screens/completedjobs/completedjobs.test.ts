/*
 * Checks the list of completed jobs and the details behind one entry against a test database.
 * `complete` writes a job and `work` its work items, both with defaults that a case overrides; the
 * readers then have to turn the raw rows into what is shown. Tables are dropped on purpose to tell
 * failures that cost only a name from those that must reject.
 */
import { beforeEach, expect, test } from 'vitest'
import { rows } from '~test/database'
import { readDetails } from './details'
import { RetriveCompletedJobsFromDatabase } from './jobs'

/**
 * Months count from 0, so 6 is July. The date is made in local time, and the expected '2026/07/03
 * 09:05' holds in any time zone.
 */
const time = new Date(2026, 6, 3, 9, 5).getTime()

beforeEach(async () => {
  await rows(
    `insert into cache_jobtypes (id, description) values (1, 'Breakdown'), (2, 'Scheduled Work'), (3, 'Supply Only'), (4, 'Fleet Audit')`,
  )
  await rows(`insert into cache_fleetdata (id, fullname) values (100, 'Dunmere%27s')`)
})

/**
 * The columns are taken from the keys of the merged row, so a case can also set a column that has
 * no default here, such as companyjobid.
 */
const complete = (job: Record<string, string | number | null>) => {
  const row = {
    id: '1',
    status: 12,
    jobtypeid: 1,
    fleetid: 100,
    vehiclevrm: 'AB 1',
    lastmodifieddate: time,
    sentdate: time,
    ...job,
  }
  return rows(
    `insert into jobs (${Object.keys(row).join()}) values (${Object.keys(row)
      .map(() => '?')
      .join()})`,
    ...Object.values(row),
  )
}

const shown = {
  jobId: '1',
  companyJobId: '1',
  type: 'Breakdown',
  fleetName: `Dunmere's`,
  vehicleVRM: 'AB 1',
  completedDate: '2026/07/03 09:05',
  sentDate: '2026/07/03 09:05',
  isSent: true,
}

// Each case names the columns that differ from the default job and the shown fields that change
// with them. Status 12 counts as sent and 11 as completed but waiting; with 11 an older sentdate
// is still shown, while isSent is false.
test.each([
  ['sent', {}, {}],
  ['never sent', { status: 11, sentdate: null }, { sentDate: null, isSent: false }],
  ['with a number of the company', { companyjobid: 'BR-7' }, { companyJobId: 'BR-7' }],
  ['sent while it was paused, but not since', { status: 11 }, { isSent: false }],
  ['without a time of sending', { sentdate: 0 }, { sentDate: null }],
  ['a fleet audit', { jobtypeid: 4 }, { type: 'Fleet Audit', vehicleVRM: 'N/A' }],
  [
    'an individual inspection',
    { jobtypeid: 2, isIndividualAudit: 'true' },
    { type: 'Fleet Audit (Individual Inspection)' },
  ],
  ['scheduled work', { jobtypeid: 2, isIndividualAudit: 'false' }, { type: 'Scheduled Work' }],
  [
    'without fleet and vehicle',
    { jobtypeid: 3, fleetid: null, vehiclevrm: null },
    { type: 'Supply Only', fleetName: 'Unknown', vehicleVRM: '' },
  ],
  ['with a quote', { vehiclevrm: 'O%27N 1' }, { vehicleVRM: `O'N 1` }],
])('a completed job, %s', async (_, job, differs) => {
  await complete(job)
  expect(await RetriveCompletedJobsFromDatabase()).toEqual([{ ...shown, ...differs }])
})

// The place in the list serves as id and is added to the time. Of the five statuses only 12 and 11
// pass, and job 1 is one millisecond later than job 0, so it comes first.
test('only completed jobs, the latest first; names that can not be read are unknown, jobs that can not be read are a failure', async () => {
  for (const [place, status] of [12, 11, 9, null, 13].entries())
    await complete({ id: String(place), status, lastmodifieddate: time + place })
  await rows('drop table cache_fleetdata')
  await rows('drop table cache_jobtypes')
  expect(await RetriveCompletedJobsFromDatabase()).toMatchObject([
    { jobId: '1', fleetName: 'Unknown', type: 'Unknown' },
    { jobId: '0', fleetName: 'Unknown', type: 'Unknown' },
  ])
  await rows('drop table jobs')
  await expect(RetriveCompletedJobsFromDatabase()).rejects.toThrow()
})

/**
 * An item lists id, wheel position, type, parent, serial number and dot code. All belong to job 1
 * and share size 7, brand 8, pattern -1 and quantity '2.7'.
 */
const work = (...items: (string | number | null)[][]) =>
  Promise.all(
    items.map(item =>
      rows(
        `insert into workitems
  (id, wheelposition, workitemtypeid, parentworkitemid, serialnumber, dotCode, jobid, tyresizeid, tyrebrandid, tyrepatternid, quantity)
  values (?, ?, ?, ?, ?, ?, '1', 7, 8, -1, '2.7')`,
        ...item,
      ),
    ),
  )

beforeEach(async () => {
  await rows(
    `insert into cache_workitemtypes values (1, 'Tyre Fit', 1), (2, 'Tyre Removal', 1), (9, 'Balance', 3), (10, 'Valve', 2), (26, 'Repair', 1)`,
  )
  await rows(`insert into cache_tyresizedata (id, size) values (7, '295/80R22.5')`)
})

test('what was done at each wheel, then the tyre that was taken off', async () => {
  await complete({})
  // Item 3 is the removal that belongs to fit 4, so it follows 4 despite its lower id. Items 5 to
  // 7 also have parent 4 and become its services and goods, with the two balances listed twice.
  // The second main item at A1 (8) and the balance without a parent at C1 (9) give no row, and
  // UNASSIGNED comes last.
  await work(
    [1, 'UNASSIGNED', 2, null, null, null],
    [2, 'B1', 26, null, '', null],
    [3, 'A1', 2, 4, 'OLD%22', '1021'],
    [4, 'A1', 1, null, 'NEW', '2319'],
    [5, 'A1', 9, 4, null, null],
    [6, 'A1', 9, 4, null, null],
    [7, 'A1', 10, 4, null, null],
    [8, 'A1', 26, null, 'second', null],
    [9, 'C1', 9, null, null, null],
  )
  const row = {
    size: '295/80R22.5',
    brand: '',
    pattern: '',
    serialNumber: '',
    dotCode: '',
    services: '',
    goods: '',
    isRemoval: false,
  }
  expect((await readDetails('1')).rows).toEqual([
    {
      ...row,
      id: 4,
      wheelPosition: 'A1',
      type: 'Tyre Fit',
      serialNumber: 'NEW',
      dotCode: '2319',
      services: 'Balance\nBalance',
      goods: 'Valve',
    },
    { ...row, id: 3, wheelPosition: 'A1', type: 'Remove', serialNumber: 'OLD"', dotCode: '1021', isRemoval: true },
    { ...row, id: 2, wheelPosition: 'B1', type: 'Repair' },
    { ...row, id: 1, wheelPosition: 'UNASSIGNED', type: 'Remove', isRemoval: true },
  ])
})

test('the tyres of a supply-only job, whose names may be missing; a job that is gone is a failure', async () => {
  await complete({ jobtypeid: 3 })
  // Supply-only items are listed whatever their type, so 24 and 9 both appear. The quantity '2.7'
  // is cut to '2'.
  await work([1, null, 24, null, 'S1', null], [2, null, 9, null, null, '2319'])
  // Without the brand table the lookup fails, which may cost only the brand and not the whole
  // dialog.
  await rows('drop table cache_tyrebranddata')
  expect(await readDetails('1')).toMatchObject({
    isSupplyOnly: true,
    rows: [
      { size: '295/80R22.5', brand: '', serialNumber: 'S1', quantity: '2' },
      { serialNumber: '', dotCode: '2319' },
    ],
  })
  await rows('delete from jobs')
  await expect(readDetails('1')).rejects.toThrow()
})
