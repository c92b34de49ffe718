/*
 * Checks that a temporary id of a job or vehicle gives way to the server's id in the tables, in
 * the session and in work that still uses the old id. Most tests fill the tables that have a
 * matching column, replace an id and then look for what is left of the old one. The columns come
 * from the schema, so a new table with such a column joins these tests by itself. Other tests let
 * single statements fail, let work run beside a replacement, or undo a replacement, and the last
 * one takes whole jobs from the server through all steps.
 */
import { sql } from 'kysely'
import { expect, test } from 'vitest'
import { useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { session } from '@/device/stores'
import { insertRows, SqliteBatchTransaction } from '@/database/batches'
import { database, transaction } from '@/database/connection'
import { whenOldIdStays } from '@/database/presentIds'
import { schema, tableNames } from '@/database/schema/schema'
import { LoadJobDetails } from '@/server/jobs'
import { AddNewVehicleToUploadQueue } from '@/upload/newVehicles'
import { AddJobToUploadQueue } from '@/upload/snapshots'
import { AddNewVehicleToDatabase, GetVehicleDetailsById } from '@/vehicles/cache'
import { UpdateOsvAxleConfigString } from '@/vehicles/changes'
import { chosenVehicle, currentVehicle, setCurrentVehicle } from '@/vehicles/current'
import { GetCountOfWorkItems_ForJobId } from './counts'
import { openAudit, openJob } from './currentJob'
import { DeleteJob_ForJobId, DeleteJobByJobId, GetJobToDelete } from './deletion'
import * as ids from './ids'
import { GetCurrentJobStatus_ForJobId } from './lookups'
import { AddOrUpdateJobPhoto } from './photos'
import { SetWheelRemovedOnJob_ForJobId } from './rollUps'
import { SaveJobDetailsLocally, SaveJobPhotosLocally } from './saveLocally'
import { GetJobDetails_ForListOfJobIds, UpdateParentJobId_All } from './uncalled'
import { UpdateJobStartedDate_ForJobId, UpdateJobStatus_ForJobId } from './updates'
import { GetWorkitemsByJobId } from './workItems'

// Here old ids stay in notes, and in rows that go on meaning themselves.
whenOldIdStays(null)

const temporary = 'D1_1_2026-12-20T08:00:00.000Z_3'

/** Every column of this name, in any table. */
const holders = (name: string) =>
  tableNames.flatMap(table =>
    Object.keys(schema[table].columns)
      .filter(column => column.toLowerCase() === name)
      .map(column => ({ table, column })),
  )

/** A job and a vehicle that were made here and stand wherever a table can hold them. */
async function fill() {
  // The job comes first and carries both ids in one row. The loops below then add a separate row
  // for each matching column, which is why the second one leaves out jobs.
  await rows('insert into jobs (id, batchnumber, vehicleid) values (?, ?, ?)', temporary, temporary, 'T1')
  await rows(`insert into cache_vehicledata (id) values ('T1')`)
  for (const { table, column } of holders('jobid')) await rows(`insert into ${table} (${column}) values (?)`, temporary)
  for (const { table, column } of holders('vehicleid'))
    if (table !== 'jobs') await rows(`insert into ${table} (${column}) values ('T1')`)
  // Held back on purpose, so that a test can see the replacement release these rows.
  await rows(`update uploadqueue set holdinqueue = 'true'`)
  await rows(`update pending_newjobs set holdinqueue = 'true', parentjobid = ?`, temporary)
  session.set('currentjobid', temporary)
  for (const key of ['vehicledata', 'chosenVehicleDetails'] as const)
    session.set(key, JSON.stringify({ vehicleId: 'T1', vrm: 'NEW 1' }))
}

/**
 * Gives the tables in which the id still stands. The name has to be in lower case, because the
 * columns are compared in that form.
 */
const held = async (name: string, id: string) => {
  const found = []
  for (const { table, column } of holders(name)) {
    if ((await rows(`select 1 from ${table} where ${column} = ?`, id)).length) found.push(table)
  }
  return found
}

/**
 * A picture of the data for comparison before and after a failure. The log is left out because a
 * failed change writes to it and that entry remains.
 */
async function everything() {
  const tables = []
  for (const table of tableNames) if (table !== 'log') tables.push([table, await rows(`select * from ${table}`)])
  return { tables, session: (['currentjobid', 'parentjobid', 'vehicledata'] as const).map(key => session.get(key)) }
}

/**
 * Tables whose job id the replacement leaves alone. A new table with a job id has to be either
 * here or among the places in ids.ts, or a test below fails.
 */
const ofServersJobs = [
  'pending_recievedbytablet',
  'cache_statusupdates',
  'stocktransactions',
  'cache_requeststock',
  'cache_jobstockdepots',
]

test("the server's id of a job stands wherever the temporary one stood", async () => {
  await fill()
  await ids.UpdateJobWithNewJobId_All('50100', temporary)
  expect((await held('jobid', temporary)).sort()).toEqual(ofServersJobs.sort())
  // The old id lives on as the batch number.
  expect(await rows('select id, batchnumber from jobs')).toEqual([['50100', temporary]])
  expect(
    await rows(
      `select jobInitiated, holdinqueue from livestock_transactions t join uploadqueue q on q.jobid = t.jobId`,
    ),
  ).toEqual([['true', 'false']])
  // Only a key that held the old id changes. The parent's was not set, so it stays null.
  expect([session.get('currentjobid'), session.get('parentjobid')]).toEqual(['50100', null])
  // A row that comes late with the old id is moved by a second run. That run finds no job under
  // the old id any more, so the batch number keeps the temporary id and is not overwritten.
  await rows('insert into queue_jobs (jobid) values (?)', temporary)
  await ids.UpdateJobWithNewJobId_All('50100', temporary)
  expect(await rows(`select count(*), batchnumber from queue_jobs join jobs on jobs.id = jobid`)).toEqual([
    [2, temporary],
  ])
})

test("work joins a job that is held under the server's id; the other row stays, and can be deleted", async () => {
  await rows(`insert into jobs (id) values ('50100'), (?)`, temporary)
  await rows('insert into workitems (jobid) values (?)', temporary)
  // The id 50100 is taken, so the job's own row cannot be renamed and keeps its batch number,
  // while the work item moves over.
  await ids.UpdateJobWithNewJobId_All('50100', temporary)
  expect(await rows('select id, batchnumber from jobs')).toEqual([
    ['50100', 'null'],
    [temporary, 'null'],
  ])
  expect(await held('jobid', '50100')).toEqual(['workitems'])
  // The old id must still mean the row that was left over. If it led to 50100 here, the wrong job
  // would be deleted.
  await DeleteJobByJobId(await GetJobToDelete('50100', temporary))
  expect(await rows('select id from jobs')).toEqual([['50100']])
})

test("the server's id of a vehicle stands wherever the temporary one stood", async () => {
  await fill()
  await ids.UpdateVehicleId_All('T1', '10900')
  expect(await held('vehicleid', 'T1')).toEqual([])
  expect(await rows('select id from cache_vehicledata')).toEqual([['10900']])
  // One distinct row means that both tables have let go of all their joined rows.
  expect(
    await rows(`select distinct p.holdinqueue, q.holdinqueue as queued from pending_newjobs p
    join uploadqueue q on q.vehicleid = p.vehicleid`),
  ).toEqual([['false', 'false']])
  expect([currentVehicle(), chosenVehicle()]).toEqual(Array(2).fill({ vehicleId: '10900', vrm: 'NEW 1' }))
  // The exact list shows that the plain rename was enough: there is no entry for a failure or for
  // the removal of a temporary row.
  expect((await rows('select description from log')).flat()).toEqual([
    'UpdateVehicleId_All function Called. Current page: null',
    'Update cache_vehicledata query created',
    'Update cache_vehicledata query SUCCESS',
  ])
})

// The temporary vehicle's axle row has no type, so null in the result means that its row won, and
// axle_drive that the server's did. With a change in the queue the temporary row wins even over
// axles that the server sent.
test.each([
  ['its own axles', 'axle_drive', false, ['axle_drive']],
  ['none', null, false, [null]],
  ['axles that the fitter has changed', 'axle_drive', true, [null]],
])(
  'a vehicle that came from the server meanwhile, with %s, takes the place of the temporary one',
  async (_, axle, changed, axles) => {
    await fill()
    // The filling puts a queued axle change for T1 here, which counts as the fitter's. Without it
    // the server's axles have precedence.
    if (!changed) await rows('delete from queue_axleconfigs')
    // Takes the new id beforehand, so the rename fails and the temporary row has to be removed
    // instead.
    await rows(`insert into cache_vehicledata (id, make) values ('10900', 'Own')`)
    if (axle) await rows(`insert into cache_vehicleaxledata (vehicleid, axleType) values ('10900', ?)`, axle)
    await ids.UpdateVehicleId_All('T1', '10900')
    expect(await held('vehicleid', 'T1')).toEqual([])
    expect(await rows('select id, make from cache_vehicledata')).toEqual([['10900', 'Own']])
    expect((await rows('select axleType from cache_vehicleaxledata')).flat()).toEqual(axles)
  },
)

const replaceJob = () => ids.UpdateJobWithNewJobId_All('50100', temporary)
const replaceVehicle = () => ids.UpdateVehicleId_All('T1', '10900')
const tablesWith = (name: string) => holders(name).map(({ table }) => table)

/**
 * Each entry names the statement that a trigger refuses, the replacement that runs into it and, if
 * needed, a row to add first. The deletion is reached only if the server's vehicle exists already,
 * hence its extra row.
 */
const refusals: [change: string, replace: () => Promise<unknown>, first?: string][] = [
  ['update on jobs', replaceJob],
  ['update on cache_vehicledata', replaceVehicle],
  ['delete on cache_vehicledata', replaceVehicle, `insert into cache_vehicledata (id) values ('10900')`],
  ['update on pending_newjobs', () => UpdateParentJobId_All('50100', temporary)],
  ['update on queue_jobs', () => ids.UpdateCompanyJobId_ForJobId(12, temporary)],
]
// One case for each table with a job id. A table that the replacement forgets never fires its
// trigger, so the call does not reject and the case fails.
for (const table of tablesWith('jobid'))
  if (!ofServersJobs.includes(table)) refusals.push([`update on ${table}`, replaceJob])
for (const table of tablesWith('vehicleid')) refusals.push([`update on ${table}`, replaceVehicle])

test.each(refusals)('where one %s fails nothing has changed', async (change, replace, first) => {
  await fill()
  if (first) await rows(first)
  // Gives the change of the parent's id a row in jobs too, which must be as before when the update
  // on pending_newjobs fails.
  await rows('update jobs set parentjobid = id')
  const before = await everything()
  // Made only now, because the filling itself updates some of these tables and would be refused.
  await rows(`create trigger refuse before ${change} begin select raise(abort, 'no'); end`)
  await expect(replace()).rejects.toThrow(/^Failed to update/)
  // The session is compared as well: it may change only after the commit.
  expect(await everything()).toEqual(before)
})

test('what the open screen has begun reaches its job, and what it does next', async () => {
  await fill()
  // A function and not a constant, so that each use reads the id that the session has at that
  // moment.
  const current = () => session.get('currentjobid')!
  const begun = transaction(async tx => {
    await GetCurrentJobStatus_ForJobId(current(), tx)
    await UpdateJobStatus_ForJobId(current(), 9, tx)
  })
  // All three start before the replacement is finished. The last one has already read the
  // temporary id as its argument, yet its date must land in the same row as the status.
  await Promise.all([begun, replaceJob(), UpdateJobStartedDate_ForJobId(current(), 5)])
  expect(await rows('select id, status, starteddate from jobs')).toEqual([['50100', 9, 5]])
})

/**
 * The text T1 equals the vehicle's temporary id but stands in a column for words, so it must stay
 * as it is. The cases below use it in comments and notes for the same reason.
 */
const answers = (jobId: string) =>
  insertRows('insert', 'cache_riskassessmentanswers', ['jobId', 'riskReductionAction'], [[jobId, 'T1']])
/**
 * The column is wrapped in a cast here, and the old id must lead to the vehicle all the same.
 */
const vehicleOfJobs = () =>
  database
    .selectFrom('jobs')
    .select('id')
    .where(sql`cast(vehicleid as text)`, '=', 'T1')
    .execute()

test('who opens a job, an audit or a vehicle by an id that has been replaced meanwhile has the present one in hand', async () => {
  // The tables are empty, so these two calls change no row. What counts is that the pairs of ids
  // are remembered.
  await ids.UpdateJobWithNewJobId_All('50900', temporary)
  await ids.UpdateVehicleId_All('T4', '10900')
  openJob(temporary, 2)
  setCurrentVehicle({
    vehicleId: 'T4',
    vrm: null,
    make: null,
    fleetId: 4,
    fleetNumber: null,
    axles: [],
    wheelPositions: [],
  })
  expect([session.get('currentjobid'), currentVehicle()?.vehicleId]).toEqual(['50900', '10900'])
  openAudit(temporary)
  expect(session.get('parentjobid')).toBe('50900')
})

// Each case has a name, the work that uses an old id, a query for the result and the rows expected
// from it. The work covers inserts, updates, deletions, raw SQL, batches and reads, because each
// of them must end at the record under its new id.
test.each<[string, work: () => Promise<unknown>, found: string | null, rows?: unknown[][]]>([
  [
    'a photo',
    () => AddOrUpdateJobPhoto(temporary, { image: 'new', comment: 'T1' }),
    `select jobid, comment from photos where image = 'new'`,
    [['50100', 'T1']],
  ],
  [
    'a work item',
    () =>
      database
        .insertInto('workitems')
        .values([{ comments: 'T1', jobid: temporary }, { jobid: temporary }])
        .execute(),
    'select jobid, comments from workitems where id > 1',
    [
      ['50100', 'T1'],
      ['50100', null],
    ],
  ],
  ['a change', () => UpdateJobStatus_ForJobId(temporary, 9), 'select status, batchnumber from jobs', [[9, temporary]]],
  [
    'a change in plain words',
    () => SetWheelRemovedOnJob_ForJobId(temporary),
    'select wheelremoved from jobs',
    [['false']],
  ],
  [
    'a snapshot',
    () => AddJobToUploadQueue(temporary, true),
    `select q.jobid job, w.jobid work, p.jobid photo, u.jobid item from uploadqueue u join queue_jobs q on q.id = itemid
      join queue_workitems w on w.jobqueueid = q.id join queue_photos p on p.jobqueueid = q.id where u.type = 'complete'`,
    [Array(4).fill('50100')],
  ],
  [
    'many rows',
    () => SqliteBatchTransaction(answers(temporary)),
    'select jobId, riskReductionAction from cache_riskassessmentanswers where answerId > 1',
    [['50100', 'T1']],
  ],
  ['a deletion', () => DeleteJob_ForJobId(temporary), 'select id from jobs union all select jobid from photos', []],
  [
    'a job for a vehicle',
    () => database.insertInto('jobs').values({ id: '8', vehicleid: 'T1', fitternotes: 'T1' }).execute(),
    `select vehicleid, fitternotes from jobs where id = '8'`,
    [['10900', 'T1']],
  ],
  [
    'a change of a vehicle',
    () => UpdateOsvAxleConfigString('T1', '2S;'),
    'select id, osvaxleconfig from cache_vehicledata',
    [['10900', '2S;']],
  ],
  [
    'a read',
    async () =>
      expect([
        (await GetWorkitemsByJobId(temporary))?.length,
        await GetCountOfWorkItems_ForJobId(temporary),
        (await GetJobDetails_ForListOfJobIds(['8', temporary])).length,
        (await GetVehicleDetailsById('T1'))?.id,
        await vehicleOfJobs(),
      ]).toEqual([1, 1, 1, '10900', [{ id: '50100' }]]),
    null,
  ],
])('%s by an id that is replaced meanwhile reaches the record', async (_, work, found, expected) => {
  await fill()
  await rows(`update photos set synced = 'false'`)
  // The order matters: both replacements are called first, and the work is then called with the
  // old ids before they have finished.
  await Promise.all([replaceJob(), replaceVehicle(), work()])
  // The case of the reads has no query, as it compares its answers within the work itself.
  if (found) expect(await rows(found)).toEqual(expected)
})

// A remembered pair must end when its old id is given to someone else. Otherwise vehicle C would
// be taken for vehicle A, which now has the id 10900.
test("a temporary id that is given out again is another vehicle's", async () => {
  const add = async (vrm: string) => {
    const vehicle = { vrm, fleetId: 1, fleetNumber: '', make: '', isTrailer: false }
    const vehicleId = await AddNewVehicleToUploadQueue(vehicle)
    await AddNewVehicleToDatabase({ ...vehicle, vehicleId, locationId: null, lastInspected: null })
    return vehicleId
  }
  expect([await add('A'), await add('B')]).toEqual(['T1', 'T2'])
  await replaceVehicle()
  // With T1 renamed and T2 gone from both tables, the numbering starts at T1 again.
  await rows('delete from pending_newvehicles')
  await rows(`delete from cache_vehicledata where id = 'T2'`)
  expect(await add('C')).toBe('T1')
  expect([await GetVehicleDetailsById('T1'), await GetVehicleDetailsById('10900')]).toMatchObject([
    { vrm: 'C' },
    { vrm: 'A' },
  ])
})

test('a replacement that a longer transaction undoes has not been', async () => {
  await fill()
  // The inner transaction fails and its error is caught, so the outer one still commits. What the
  // inner one had planned for after the commit must not happen then.
  await transaction(async tx => {
    await transaction(async joined => {
      await ids.UpdateJobWithNewJobId_All('50100', temporary, joined)
      throw new Error('Later')
    }, tx).catch(() => {})
  })
  expect(session.get('currentjobid')).toBe(temporary)
  // Reaches the job by its temporary id, which would fail if the undone replacement were
  // remembered.
  await UpdateJobStatus_ForJobId(temporary, 9)
  expect(await rows('select id, status from jobs')).toEqual([[temporary, 9]])
})

test('jobs of every type come whole from the server, go whole to other ids, and go whole', async () => {
  useBackOffice()
  // One job for each type from 1 to 6, in this order.
  const paused = [50_013, 50_014, 50_015, 50_016, 50_017, 50_018]
  const jobs = []
  for (const id of paused) {
    jobs.push(await LoadJobDetails(id))
    await SaveJobDetailsLocally(jobs.at(-1)!)
    await SaveJobPhotosLocally(String(id))
  }
  expect(jobs.map(({ jobTypeId }) => jobTypeId)).toEqual([1, 2, 3, 4, 5, 6])
  // Counts children by joining them to a parent in the same job, so a child that loses its parent
  // or lands in another job lowers the number.
  const contents = () =>
    rows(`select jobtypeid, vehiclevrm, vehicleid, parentjobid,
    (select count(*) from workitems where jobid = jobs.id) as items,
    (select count(*) from workitems child join workitems parent on parent.id = child.parentworkitemid and parent.jobid = child.jobid
      where child.jobid = jobs.id) as children,
    (select count(*) from photos where jobid = jobs.id and synced = 'true') as photos,
    (select count(*) from cache_vehicledata where id = cast(jobs.vehicleid as text)) as vehicles
    from jobs order by jobtypeid`)
  const stored = await contents()
  expect(stored).toEqual(
    jobs.map(({ jobTypeId, vehicleVRM, vehicleId, referralParentJobId, workItemList }) => {
      // Items marked DELETE are sent by the server but are not stored.
      const items = workItemList!.filter(({ WheelPosition }) => WheelPosition !== 'DELETE')
      // The order follows the columns of the query. A job without a parent has the text NULL, the
      // photos are two for type 1 and one for type 3, and types 3 and 4 bring no vehicle into the
      // cache.
      return [
        jobTypeId,
        vehicleVRM,
        vehicleId,
        String(referralParentJobId || 'NULL'),
        items.length,
        items.filter(item => item.ParentWorkItemId).length,
        { 1: 2, 3: 1 }[jobTypeId] ?? 0,
        jobTypeId === 3 || jobTypeId === 4 ? 0 : 1,
      ]
    }),
  )
  // Puts a 9 before each id, so 50013 becomes 950013. The plain number then serves as the
  // company's job id.
  for (const id of paused) {
    await ids.UpdateJobWithNewJobId_All(`9${id}`, String(id))
    await UpdateParentJobId_All(`9${id}`, String(id))
    await ids.UpdateCompanyJobId_ForJobId(id, `9${id}`)
  }
  // Column 3 is the parent's id, the only value here that may differ. The text NULL is no id and
  // stays.
  expect(await contents()).toEqual(
    stored.map(job => job.map((value, column) => (column === 3 && value !== 'NULL' ? `9${value}` : value))),
  )
  expect(await rows('select id, companyjobid, batchnumber from jobs')).toEqual(
    paused.map(id => [`9${id}`, String(id), String(id)]),
  )
  for (const id of paused) await DeleteJob_ForJobId(`9${id}`)
  // Work items and photos have to go with their jobs, so none may be left without one.
  expect(await rows('select id from jobs union all select id from workitems union all select id from photos')).toEqual(
    [],
  )
})
