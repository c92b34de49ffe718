/*
 * Makes old databases out of a current one and checks what UpdateDatabase turns them into.
 * databaseOf removes what history lists from a version onward and stamps that version; the tests
 * then add rows, upgrade and read the result with plain SQL. Besides the schema they cover changes
 * of rows that depend on the version passed in or on a column being added, the rollback of a
 * failed upgrade, and tables whose ids must not be given twice. Where several runs need the same
 * start, keep saves the database and useMemory brings it back.
 */
import { expect, test } from 'vitest'
import { breakAfter, keep, mend, rows, useCreated, useMemory } from '~test/database'
import { build } from '@/device/build'
import { prompts } from '@/device/prompts'
import { device } from '@/device/stores'
import { database, transaction } from './connection'
import { giveIdsOnce } from './idsOnce'
import { isComplete } from './tables'
import { UpdateDatabase } from './upgrade'

/** What each version brought: columns, and whole tables. Newest last. */
const history: { versions: string; columns?: Record<string, string>; tables?: string }[] = [
  {
    versions: '1.17.03.02 1.17.03.03 1.17.04.01',
    columns: {
      cache_lastupdated: 'displayname_fr displayname_se',
      jobs: 'totalminutesworked completeddate',
      cache_jobtypes: 'description_fr description_se',
    },
  },
  { versions: '1.17.05.01 2.1.1.0 2.1.2.0 2.1.3.0 2.1.4.0 2.1.5.0', columns: { uploadqueue: 'vehicleid' } },
  {
    versions: '2.2.1.0 2.2.2.0 2.2.3.0 2.2.4.0',
    columns: { cache_lastupdated: 'displayname_it', cache_jobtypes: 'description_it' },
  },
  { versions: '2.3.1.0 2.3.2.0 2.3.3.0 2.3.5.0 2.3.5.1', columns: { queue_jobs: 'completeddate totalminutesworked' } },
  { versions: '2.5.1.0', columns: { pending_newjobs: 'jobcompositeid' } },
  {
    versions: '2.6.0.0 2.6.5.0 2.6.7.0',
    columns: {
      jobs: 'parentjobid locationid quickinspectcomplete fullinspectcomplete isFleetAuditParent isQuickInspect isFullInspect isIndividualAudit',
      queue_jobs: 'parentjobid locationid quickinspectcomplete fullinspectcomplete isFleetAuditParent',
      uploadqueue: 'parentjobid',
      pending_newjobs: 'parentjobid locationid',
      pending_newvehicles: 'locationid',
      cache_vehicledata: 'locationid lastinspected',
    },
  },
  {
    versions: '2.7.2.0 2.7.5.0 2.7.8.0 2.7.9.0 2.7.10.0 2.7.11.0 2.7.12.0',
    columns: {
      workitems:
        'TreadDepth_RegroovedTo ReTorqueTime_Original ReTorqueTime InitialTorqueTime_Original InitialTorqueTime plyrating stockcode strecord otc_ref',
      queue_workitems:
        'TreadDepth_RegroovedTo ReTorqueTime_Original ReTorqueTime InitialTorqueTime_Original InitialTorqueTime plyrating stockcode strecord otc_ref',
      queue_jobs: 'vehicleid hasVehicleChanged rates_LabourCharge vehicleTypeId',
      jobs: 'originalVehicleId originalVehicleVrm hasVehicleChanged timestamp_vehicleChanged externaljobid batchnumber rates_LabourCharge vehicleTypeId',
      photos: 'comment',
      queue_photos: 'comment',
      pending_newjobs: 'vehiclevrm',
    },
    tables:
      'cache_policydetails cache_statusupdates cache_statusupdatereasons cache_vehiclecheckquestions cache_vehiclecheckanswers cache_vehicletypes cache_commonbrands cache_commonsizes cache_vanstock stocktransactions',
  },
  {
    versions: '2.8.2.0 2.8.3.0 2.8.4.0 2.8.5.0 2.8.6.0 2.8.7.0',
    columns: {
      jobs: 'additionalEmailDestination',
      queue_jobs: 'additionalEmailDestination',
      workitems: 'LoadSpeedIndex CreateFollowupWork',
      queue_workitems: 'LoadSpeedIndex CreateFollowupWork',
      queue_statusupdates: 'rejectionid',
    },
    tables: 'cache_rejectionreasons',
  },
  {
    versions: '2.9.0.0',
    columns: { workitems: 'SpeedRating isObsolete', queue_workitems: 'SpeedRating isObsolete' },
    tables: 'cache_otclinks',
  },
  {
    versions: '2.9.1.0 2.9.2.0 2.9.3.0 2.9.4.0 2.9.5.0 2.9.6.0',
    columns: { cache_otclinks: 'ipc', cache_lastupdated: 'lastDeleted' },
  },
  { versions: '2.9.7.0 2.9.8.0', columns: { photos: 'imageSource' } },
  { versions: '2.9.9.0', columns: { cache_fleetdata: 'isOnStop', workitems: 'dotCode', queue_workitems: 'dotCode' } },
  {
    versions: '2.9.10.0 2.9.11.0',
    columns: {
      workitems:
        'ExtensionTypeId WmsFitCop DamageSize DamageReason TyreCondition TyreServiceable OriginalWheelPosition PressureAfter workPriority',
      queue_workitems:
        'ExtensionTypeId WmsFitCop DamageSize DamageReason TyreCondition TyreServiceable OriginalWheelPosition PressureAfter workPriority',
      jobs: 'transactionCount sitecondition',
      queue_jobs: 'transactionCount jobType sitecondition',
      queue_statusupdates: 'transactionCount',
      pending_newjobs: 'transactionCount',
      cache_vehicletypes:
        'DamageSize DamageReason TyreCondition TyreServiceable loadIndex speedRating dotCode plyRating pressureAfter',
      cache_fleetdata: 'allowFollowupWork',
    },
    tables:
      'cache_extensions cache_vehiclestock cache_requeststock cache_jobstockdepots livestock_transactions cache_ancillarystock queue_casings cache_casings cache_casingstockids cache_wmscasingdestinations cache_ostivcustomerdetail cache_riskassessmentquestionjobtypes cache_riskassessmentquestions cache_riskassessmentanswers cache_siteconditions cache_tyreconditions cache_damagereasons cache_workpriority',
  },
  {
    versions: '3.0.0.0 3.0.1.0 3.1.0.0 3.2.0.0 3.2.1.0 3.2.2.0 3.2.3.0 3.3.0.0',
    columns: { cache_vehicletypes: 'RepairType', workitems: 'RepairTypeId', queue_workitems: 'RepairTypeId' },
    tables: 'cache_repairtypes',
  },
  {
    versions: '3.3.1.0 3.3.2.0 3.3.3.0 3.3.4.0 3.3.5.0 3.3.6.0 3.3.7.0 3.3.8.0',
    columns: { cache_fleetdata: 'ThirdPartyFleetId' },
  },
  { versions: '3.4.0.0', columns: { jobs: 'TyreReportMandatory' } },
  {
    versions: '3.4.1.0 3.4.2.0 3.4.3.0 3.4.4.0 3.4.5.0 3.4.6.0 3.4.7.0',
    columns: {
      queue_statusupdates: 'appVersion',
      cache_fleetdata: 'allowVehicleCreation',
      jobs: 'VersionNumOnPause',
      queue_jobs: 'VersionNumOnPause',
      workitems: 'followUpWorkOption ThirdPartyCasingBarcode',
      queue_workitems: 'followUpWorkOption ThirdPartyCasingBarcode',
    },
    tables: 'cache_policyfleetlinks cache_followupworkoptions',
  },
  { versions: '3.5.0.0 3.5.12.0', columns: { workitems: 'needsStock' } },
]

/** A database as that version left it. */
async function databaseOf(version: string) {
  useCreated()
  // The version has to stand in history. For an unknown one findIndex gives -1, and slice(-1)
  // would leave just the newest entry to undo.
  const start = history.findIndex(({ versions }) => versions.split(' ').includes(version))
  for (const { tables, columns = {} } of history.slice(start).reverse()) {
    for (const [table, names] of Object.entries(columns)) {
      for (const name of names.split(' ')) await rows(`alter table "${table}" drop column "${name}"`)
    }
    for (const table of tables?.split(' ') ?? []) {
      await rows(`drop table "${table}"`)
      // A list whose table did not exist yet had no dating row either, so the upgrade has to write
      // that row anew. For tables without such a row this deletes nothing.
      await rows(`delete from cache_lastupdated where name = ?`, table)
    }
  }
  await rows(`update tabletdetails set value = ? where id = 'databaseversion'`, version)
}

/**
 * Sorted by name within each table, because a column added by alter table stands at the end and
 * would otherwise differ from one in a table that was created whole. Indexes and triggers are not
 * compared.
 */
const shape = () =>
  rows(`select m.name, c.name, c.type, c.pk, c.dflt_value from sqlite_master m, pragma_table_info(m.name) c
        where m.type = 'table' order by 1, 2`)

test.each(history)('from $versions: the schema becomes the current one and the work stays', async ({ versions }) => {
  // Has to be read before databaseOf drops anything, as it is the shape that each upgrade must
  // reach.
  const current = await shape()
  const [first] = versions.split(' ')
  // The versions of an entry share one schema, so the old database is built once, from the first
  // of them, and each round starts from the kept copy.
  await databaseOf(first!)
  const old = keep()
  for (const version of versions.split(' ')) {
    useMemory(old)
    await rows(`insert into jobs (id, status) values ('77', 9)`)
    // The kept copy is stamped with the first version of the entry in each round. That does not
    // matter here, since the version passed as argument decides which changes of rows run.
    await UpdateDatabase(version, build.CURRENT_VERSION)
    expect(await shape()).toEqual(current)
    expect(await rows(`select status from jobs where id = '77'`)).toEqual([[9]])
    expect(await rows(`select value from tabletdetails where id = 'databaseversion'`)).toEqual([
      [build.CURRENT_VERSION],
    ])
    // RunRequiredFunctions passes over a function that fails, so the upgrade alone would not show
    // whether the names were translated. The filled Italian names do, also where displayname_it
    // was missing before, as in 2.2.4.0.
    expect(await rows(`select count(*) from cache_lastupdated where displayname_it is not null`)).toEqual([[11]])
    // A required function that fails is to log a row of its own, so a single row with code 0 shows
    // that none did.
    expect(await rows(`select iserror, description, errorcode from log`)).toEqual([
      ['true', `Successfully updated database to version${build.CURRENT_VERSION}`, 0],
    ])
  }
})

test('a schema that was stamped with a newer version than it has is completed', async () => {
  await databaseOf('2.9.1.0')
  await rows(`insert into cache_otclinks (id) values (1)`)
  // The version passed claims more than the schema has: cache_otclinks lacks ipc and photos lacks
  // imageSource. Columns and tables are completed by what is found, whatever the version.
  await UpdateDatabase('3.5.12.0', build.CURRENT_VERSION)
  // An empty result is enough, as the query would throw if the column were still missing.
  expect(await rows(`select imageSource from photos`)).toEqual([])
  // The link is gone because ipc was added, which makes UpdateDatabase empty the list so that it
  // is loaded again.
  expect(await rows(`select id from cache_otclinks`)).toEqual([])
  expect(await rows(`select displayname from cache_lastupdated where name = 'cache_policyfleetlinks'`)).toEqual([
    ['Policy Fleet Links'],
  ])
})

test('rows change only from the versions that need it', async () => {
  const fill = async (version: string) => {
    await databaseOf(version)
    await rows(`insert into cache_otclinks (id) values (1)`).catch(() => {})
    // Dates every list that is there, so a null after the upgrade marks a row that was written
    // anew or reset.
    await rows(`update cache_lastupdated set lastupdated = 5`)
    // The first three stand for the ways in which a vehicle can be missing: empty, null and the
    // text 'undefined'. Just the fourth names one, and each configuration gets one axle below.
    await rows(`insert into queue_axleconfigs (id, vehicleid) values (1, ''), (2, null), (3, 'undefined'), (4, '88')`)
    await rows(`insert into queue_axles (axleconfigqueueid) values (1), (2), (3), (4)`)
    await rows(`insert into pending_newvehicles (id, holdinqueue) values ('T1', 'true')`)
    await UpdateDatabase(version, build.CURRENT_VERSION)
    return {
      axles: await rows(`select axleconfigqueueid from queue_axles`),
      links: await rows(`select id from cache_otclinks`),
      dated: (await rows(`select name from cache_lastupdated where lastupdated is null order by 1`)).flat(),
      held: await rows(`select holdinqueue from pending_newvehicles`),
    }
  }
  // This version is in both lists of UpdateDatabase, so the axles of configurations 1 to 3 go and
  // the new vehicle is released. The links are empty because their table is created whole, not
  // because ipc was added. The three dates are null because databaseOf had removed those rows
  // together with their tables.
  expect(await fill('2.2.1.0')).toEqual({
    axles: [[4]],
    links: [],
    dated: ['cache_otclinks', 'cache_policydetails', 'cache_policyfleetlinks'],
    held: [['false']],
  })
  // This version is in neither list and its links already have ipc, so axles, link and lock stay
  // as they were. Just the table of policy fleet links is new, hence the one missing date.
  expect(await fill('2.9.7.0')).toEqual({
    axles: [[1], [2], [3], [4]],
    links: [[1]],
    dated: ['cache_policyfleetlinks'],
    held: [['true']],
  })
})

test('answers about the van that wait are of the fitter who signed in last', async () => {
  await databaseOf('2.9.9.0')
  // The column is not in history, so it is dropped by hand; its return is what makes the upgrade
  // fill in the fitter.
  await rows('alter table cache_vehiclecheckanswers drop column userid')
  await rows('insert into cache_vehiclecheckanswers (questionId) values (1)')
  device.set('userid', '17')
  await UpdateDatabase('2.9.9.0', build.CURRENT_VERSION)
  expect(await rows('select userid from cache_vehiclecheckanswers')).toEqual([['17']])
})

test('what was fitted from the van before the update still needs its stock', async () => {
  await databaseOf('3.5.12.0')
  // Item 3 has lost its place, so its lostposition B2 counts instead of UNASSIGNED. Item 4 has the
  // same position as item 1 but belongs to another job, and has to stay unmarked.
  await rows(`insert into workitems (id, jobid, wheelposition, lostposition) values
    (1, '77', 'A1', null), (2, '77', 'B1', null), (3, '77', 'UNASSIGNED', 'B2'), (4, '78', 'A1', null)`)
  // The columns have no declared type, so 77 stays a number and matches the text '77' of item 3
  // only through the cast in the upgrade. The row of nulls must match nothing.
  await rows(`insert into cache_vehiclestock (jobId, wheelPosition) values ('77', 'A1'), (77, 'B2'), (null, null)`)
  // Item 2 finds its stock here and not in cache_vehiclestock, so both tables have to be searched.
  await rows(`insert into cache_casings (jobId, wheelPosition) values ('77', 'B1')`)
  await UpdateDatabase('3.5.12.0', build.CURRENT_VERSION)
  expect(await rows(`select id, needsStock from workitems order by id`)).toEqual([
    [1, 'true'],
    [2, 'true'],
    [3, 'true'],
    [4, null],
  ])
})

test('a failure undoes everything, is logged and told', async () => {
  await databaseOf('2.9.9.0')
  const before = await shape()
  // The stamp of the version is the last write of the upgrade. Refusing it lets the tables and
  // columns be added first, so the comparison below shows that they are rolled back.
  await rows(`create trigger refuse before update on tabletdetails begin select raise(abort, 'no more'); end`)
  await expect(UpdateDatabase('2.9.9.0', build.CURRENT_VERSION)).rejects.toMatchObject({ shown: true })
  expect(await shape()).toEqual(before)
  // The entry is written after the transaction has ended, so the rollback does not take it away.
  expect(await rows(`select description, errorcode from log order by id desc limit 1`)).toEqual([
    ['Failed to update database from version 2.9.9.0', 202],
  ])
  expect(prompts).toMatchObject([
    { text: 'An error has occured when trying to update the database to the latest version.' },
  ])
})

const onceTables = ['workitems', 'photos', 'uploadqueue']

/** Declares the tables as older versions did. */
async function giveIdsAgain() {
  // Opens the stored table definitions to direct edits. The reset makes SQLite read the edited
  // schema again, and emptying sqlite_sequence forgets the highest ids given so far.
  await rows('pragma writable_schema = on')
  await rows(`update sqlite_master set sql = replace(sql, ' autoincrement', '')`)
  await rows('pragma writable_schema = reset')
  await rows('delete from sqlite_sequence')
}

test('from a version that gave ids again: all rows stay, and new ones get ids that nothing names', async () => {
  // Takes in the rows of queue_photos and the names of the indexes too, so a rebuilt table that
  // lost its index would be noticed.
  const content = async () => {
    const tables = []
    for (const table of [...onceTables, 'queue_photos']) tables.push(await rows(`select * from ${table} order by id`))
    return [tables, await rows(`select name from sqlite_master where type = 'index' order by 1`)]
  }
  useCreated()
  await giveIdsAgain()
  // The schema does not know this column, nor the index below. Both have to survive the rebuilding
  // of the table, the column with its values and its default.
  await rows(`alter table photos add column later default 'x'`)
  await rows('create index index_photos on photos (jobid)')
  // The highest id is 5, but a row names 9 as its parent, so the next id has to be 10.
  await rows(`insert into workitems (id, jobid, parentworkitemid) values (3, '77', null), (5, '77', 9)`)
  await rows(`insert into photos (id, jobid, image, later) values (2, '77', 'data:', 'y'), (4, '78', null, null)`)
  // A queued photo still names 6 while the photos end at 4, so the next photo has to get 7. The
  // null names nothing.
  await rows(`insert into queue_photos (localid) values (6), (null)`)
  await rows(`insert into uploadqueue (id, type) values (8, 'Pause')`)
  const before = await content()
  const old = keep()

  // Each round starts from the old database and lets one statement more through before it breaks,
  // until giveIdsOnce gets to its end. Thus a break at each point is tried, and the rows must be
  // the same after every one.
  for (let statements = 0, hasBroken = true; hasBroken; statements++) {
    useMemory(old)
    breakAfter(statements, 'the page is closed')
    await transaction(giveIdsOnce).catch(() => {})
    hasBroken = mend()
    expect(await content()).toEqual(before)
    // The columns are all there from the start, so a false here comes from the ids that would
    // still be given again.
    expect(await isComplete(database)).toBe(!hasBroken)
  }
  // The last round left a finished database, so this run has to find nothing to change in its
  // rows.
  await UpdateDatabase(build.CURRENT_VERSION, build.CURRENT_VERSION)
  expect(await content()).toEqual(before)
  expect(await rows('pragma integrity_check')).toEqual([['ok']])
  const nextIds = []
  for (const table of onceTables) {
    // In an emptied table SQLite would start again at 1 without autoincrement, so the ids below
    // come from the remembered highest ones.
    await rows(`delete from ${table}`)
    nextIds.push(...(await rows(`insert into ${table} (jobid) values ('79') returning id`)).flat())
  }
  // One above the highest id that is used or named: 9 as a parent, 6 in queue_photos, and 8 in
  // uploadqueue itself.
  expect(nextIds).toEqual([10, 7, 9])
  expect(await rows('select later from photos')).toEqual([['x']])
})
