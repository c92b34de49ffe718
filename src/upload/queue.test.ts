import { expect, test } from 'vitest'
import { rows } from '~test/database'
import { UploadQueue_ReleaseAllItems } from './queue'

test('all that is held is released, or nothing', async () => {
  const tables = ['uploadqueue', 'pending_newjobs', 'pending_newvehicles']
  const held = async () => (await Promise.all(tables.map(table => rows(`select holdinqueue from ${table}`)))).flat(2)
  for (const table of tables) await rows(`insert into ${table} (id, holdinqueue) values (1, 'true')`)
  await rows(`create trigger refuse before update on uploadqueue begin select raise(abort, 'not now'); end`)
  await expect(UploadQueue_ReleaseAllItems()).rejects.toThrow('Failed to release all held items')
  expect(await held()).toEqual(['true', 'true', 'true'])
  expect(await rows('select details, errorcode from log')).toEqual([[expect.stringContaining('not now'), 202]])
  await rows('drop trigger refuse')
  await UploadQueue_ReleaseAllItems()
  expect(await held()).toEqual(['false', 'false', 'false'])
})
