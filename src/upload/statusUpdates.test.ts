import { expect, test } from 'vitest'
import { rows } from '~test/database'
import { device } from '@/device/stores'
import { AddQueuedStatusUpdate } from './statusUpdates'

test('a status waits with what the server is told of it, or not at all', async () => {
  device.set('app_version', '3.5')
  await AddQueuedStatusUpdate('7', 6, { comments: `Driver's "off"`, reasonId: 2, transactionCount: 11 })
  await rows(`create trigger refuse before insert on uploadqueue begin select raise(abort, 'no'); end`)
  await expect(AddQueuedStatusUpdate('7', 8)).rejects.toThrow('Failed to create a new upload queue item')
  expect(await rows(`select q.jobid, statusid, comments, depotid, eta, rejectionid, transactionCount, appVersion, type, u.createddate = q.createddate
    from queue_statusupdates as q left join uploadqueue as u on u.itemid = q.id and u.jobid = q.jobid`))
    .toEqual([['7', 6, 'Driver%27s %22off%22', 0, null, 2, 11, '3.5', 'status', 1]])
})
