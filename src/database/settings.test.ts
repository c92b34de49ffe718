/*
 * Checks the accessors for settings, tablet details and the dates of reference lists against a
 * test database, including what they do when a row or a whole table is missing.
 */
import { expect, test } from 'vitest'
import { rows } from '~test/database'
import {
  UpdateCache_GetLastDeletedDate,
  UpdateCache_GetLastUpdatedDate,
  UpdateCache_UpdateLastDeletedDate,
  UpdateCache_UpdateLastUpdatedDate,
} from './dating'
import {
  GetTabletDetailValue_ForDetailName,
  GetTabletSetting,
  UpdateTabletDetailValue_ForDetailsName,
  UpdateTabletSetting,
} from './settings'

test('settings are read and changed; one whose row is gone gets it anew', async () => {
  expect(await GetTabletSetting('wheelpositionorder')).toBe('anticlock')
  await UpdateTabletSetting('sendphotosonpause', false)
  expect(await GetTabletSetting('sendphotosonpause')).toBe('false')
  // Takes the row away, so that the next write has to insert it rather than change it.
  await rows(`delete from settings where id = 'language'`)
  await UpdateTabletSetting('language', 'french')
  expect(await GetTabletSetting('language')).toBe('french')
})

test('details are read and changed, never added', async () => {
  await UpdateTabletDetailValue_ForDetailsName('initialdatacachecomplete', 'true')
  expect(await GetTabletDetailValue_ForDetailName('initialdatacachecomplete')).toBe('true')
  // The setup writes no row for this detail, so the update matches nothing, raises no error, and
  // the read gives null.
  await UpdateTabletDetailValue_ForDetailsName('syncstatus_lastsynced', 5)
  expect(await GetTabletDetailValue_ForDetailName('syncstatus_lastsynced')).toBeNull()
})

test('a failed accessor says which key and value', async () => {
  // Without its table the update has to fail, while the log is a table of its own and still takes
  // the entry.
  await rows('drop table tabletdetails')
  await expect(UpdateTabletDetailValue_ForDetailsName('databaseversion', '9')).rejects.toThrow()
  const [[description, details]] = (await rows('select description, details from log')) as [[string, string]]
  expect(description).toBe(`Failed to update tablet detail 'databaseversion'`)
  // Double quotes are stored as %22, and line breaks as a backslash followed by an n, which is
  // what the pattern looks for.
  expect(details).toMatch(/^%22update .*\\n\\n New Value: 9%22$/)
})

test('the dates of a reference list', async () => {
  expect(await UpdateCache_GetLastUpdatedDate('cache_fleetdata')).toBe(0)
  await UpdateCache_UpdateLastUpdatedDate(5, 'cache_fleetdata')
  await UpdateCache_UpdateLastDeletedDate(6, 'cache_fleetdata')
  expect(await UpdateCache_GetLastUpdatedDate('cache_fleetdata')).toBe(5)
  expect(await UpdateCache_GetLastDeletedDate('cache_fleetdata')).toBe(6)
  // With true as its second argument the getter gives 0 although 5 is stored.
  expect(await UpdateCache_GetLastUpdatedDate('cache_fleetdata', true)).toBe(0)
  expect(await UpdateCache_GetLastUpdatedDate('cache_otclinks')).toBe(0)
})
