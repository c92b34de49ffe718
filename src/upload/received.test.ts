/*
 * Checks which requests tell the back office about received jobs, and which rows stay in the
 * pending table afterwards.
 */
import { beforeEach, expect, test } from 'vitest'
import { asked, hold, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { UploadRecievedByTabletStatusUpdates } from './received'

const path = '/TabletAPI/UpdateStatus_ReceivedByDevice_ForListOfJobs'

beforeEach(() => useBackOffice())

test('the server is told in one request which jobs the device has; those that come meanwhile wait', async () => {
  await UploadRecievedByTabletStatusUpdates()
  expect(await asked()).toEqual([])
  await rows('insert into pending_recievedbytablet (jobid) values (50003), (50001)')
  // Holding the answer keeps the upload between its read and its delete, so 50002 arrives in that
  // gap. It has to survive, because the delete names only the ids that were read.
  const server = await hold(path)
  const told = UploadRecievedByTabletStatusUpdates()
  await server.isAsked()
  expect(await asked()).toMatchObject([{ path, body: { 'jobIdList[]': ['50003', '50001'] } }])
  await rows('insert into pending_recievedbytablet (jobid) values (50002)')
  await server.answer()
  await told
  expect(await rows('select jobid from pending_recievedbytablet')).toEqual([[50002]])
})

test('what the device can not forget is not told again, and holds nothing up', async () => {
  await rows('insert into pending_recievedbytablet (jobid) values (50001)')
  await rows(`create trigger refuse before delete on pending_recievedbytablet begin select raise(abort, 'no'); end`)
  await UploadRecievedByTabletStatusUpdates()
  // Reads 50001 again but finds it among the ids already told, so it sends nothing. The delete is
  // refused once more, without a rejection.
  await UploadRecievedByTabletStatusUpdates()
  expect(await asked()).toHaveLength(1)
  expect(await rows('select jobid from pending_recievedbytablet')).toEqual([[50001]])
})
