/*
 * Seeds two jobs, deletes something of job 7 and compares all that is left in four tables, so that
 * a deletion that reaches too far or stops too early shows up. Job 8 must survive each of them.
 * The last test deletes nothing and only asks which of two copies should go.
 */
import { beforeEach, expect, test } from 'vitest'
import { rows } from '~test/database'
import * as deletion from './deletion'

const held = async () => ({
  jobs: (await rows('select id from jobs order by id')).flat(),
  work: (await rows('select id from workitems order by id')).flat(),
  photos: (await rows('select id from photos order by id')).flat(),
  drafts: (await rows('select id from drafts order by id')).flat(),
})
const all = { jobs: ['7', '8'], work: [1, 2, 3], photos: [1, 2], drafts: ['a', 'b'] }

beforeEach(async () => {
  await rows(`insert into jobs (id) values ('7'), ('8')`)
  // Item 2 is the child of item 1, which lets the tests tell a deletion with children from one
  // without. Without them, item 2 stays behind although its parent is gone.
  await rows(`insert into workitems (id, jobid, parentworkitemid) values (1, '7', null), (2, '7', 1), (3, '8', null)`)
  await rows(`insert into photos (id, jobid) values (1, '7'), (2, '8')`)
  await rows(`insert into drafts (id, jobid) values ('a', '7'), ('b', '8')`)
})

test.each([
  ['a job', () => deletion.DeleteJob_ForJobId('7'), { jobs: ['8'], work: [3], photos: [2], drafts: ['b'] }],
  ['the work of a job', () => deletion.DeleteWorkItems_ForJobId('7'), { ...all, work: [3] }],
  ['one copy of a job', () => deletion.DeleteJobByJobId('7'), { ...all, jobs: ['8'] }],
  ['a work item', () => deletion.DeleteWorkItem_ForWorkItemId(1, false), { ...all, work: [2, 3] }],
  ['a work item with its children', () => deletion.DeleteWorkItem_ForWorkItemId(1, true), { ...all, work: [3] }],
])('%s goes, and nothing else', async (_, remove, left) => {
  await remove()
  expect(await held()).toEqual(left)
})

// The refusal comes late on purpose: the rows of `jobs` and `workitems` go before the photos, and
// item 1 goes before its child. Only a rollback of the whole transaction can bring them back.
test.each([
  ['a job', () => deletion.DeleteJob_ForJobId('7'), 'photos', 'true', 'DeletePhotos_ForJobId'],
  [
    'a work item',
    () => deletion.DeleteWorkItem_ForWorkItemId(1, true),
    'workitems',
    'old.id = 2',
    'DeleteWorkItem_ForWorkItemId',
  ],
])('%s whose last part can not be deleted stays whole', async (_, remove, table, when, location) => {
  await rows(`create trigger refuse before delete on ${table} when ${when} begin select raise(abort, 'no'); end`)
  await expect(remove()).rejects.toThrow('Failed to delete')
  expect(await held()).toEqual(all)
  // The log entry has to outlast the rollback, and it names the step that failed, not the function
  // that was called.
  expect(await rows('select location, errorcode from log')).toEqual([[location, 204]])
})

// A signed server copy settles the choice at once. Otherwise '7' is chosen only if the temporary
// copy is signed. Null and an empty text both count as unsigned.
test.each([
  ['neither', null, '', 'temporary'],
  ['the server copy', 'png', null, 'temporary'],
  ['the device copy, with an unsigned download', '', 'png', '7'],
  ['both', 'png', 'png', 'temporary'],
])('of two copies of a job, signed: %s', async (_, server, temporary, chosen) => {
  await rows(`update jobs set fittersignatureimage = ? where id = '7'`, server)
  await rows(`insert into jobs (id, fittersignatureimage) values ('temporary', ?)`, temporary)
  expect(await deletion.GetJobToDelete('7', 'temporary')).toBe(chosen)
})
