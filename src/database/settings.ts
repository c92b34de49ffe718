/*
 * Keeps named values in two tables, settings and tabletdetails. The readers fetch a row by its id
 * and give null when there is none; the writers pass run a description of the failure for the log.
 * Writing a setting or the sync status creates a missing row, while the general write of a detail
 * changes an existing row and nothing else, so it relies on rows that were inserted before. The
 * accessors take the connection as their last parameter, so a caller inside a transaction can pass
 * its own.
 */
import { build } from '@/device/build'
import { database, type Queries } from './connection'
import { failure, statementText } from './log'
import { one, run } from './query'

/**
 * Yes and no are texts here, as in the column. The keys also form SettingName, so a setting added
 * here can be read, written and set up without further changes.
 */
const defaults = {
  language: 'english',
  backgroundupload: 'true',
  wheelpositionorder: 'anticlock',
  audioalertfornewjobs: 'true',
  sendphotosonpause: 'true',
  onlyautouploadwhenidle: 'false',
  allowuploadwhilejobinprogress: 'true',
}

type SettingName = keyof typeof defaults

type DetailName =
  | 'databaselastupdated'
  | 'databaseversion'
  | 'initialdatacachecomplete'
  | 'lastlogin_time'
  | 'lastlogin_userid'
  | 'lastlogin_username'
  | 'syncstatus_lastsynced'
  | 'syncstatus_synced'

export async function GetTabletSetting(setting: SettingName, on: Queries = database): Promise<string | null> {
  const row = await one(
    on.selectFrom('settings').select('value').where('id', '=', setting),
    failure('GetTabletSetting', `Failed to retrive setting ${setting}`, 203),
  )
  // A missing row and a stored null look the same to the caller, and the defaults are not
  // consulted.
  return row?.value ?? null
}

/** Also writes a setting whose row is missing. */
export const UpdateTabletSetting = (setting: SettingName, newValue: string | boolean, on: Queries = database) =>
  run(
    on
      .insertInto('settings')
      .orReplace()
      .values({ id: setting, value: String(newValue) }),
    failure('SetSetting', `Failed to update setting ${setting}`, 202),
  )

export async function GetTabletDetailValue_ForDetailName(
  detail: DetailName,
  on: Queries = database,
): Promise<string | number | null> {
  const row = await one(
    on.selectFrom('tabletdetails').select('value').where('id', '=', detail),
    failure('GetTabletDetailValue_ForDetailName', `Failed to get value for tablet detail: ${detail}`, 203),
  )
  return row?.value ?? null
}

/**
 * Inserts nothing: for a detail without a row the update matches no row and ends without an error.
 */
export const UpdateTabletDetailValue_ForDetailsName = (
  detail: DetailName,
  newValue: string | number,
  on: Queries = database,
) =>
  run(on.updateTable('tabletdetails').set({ value: newValue }).where('id', '=', detail), {
    location: 'UpdateTabletDetailValue_ForDetailsName',
    description: `Failed to update tablet detail '${detail}'`,
    code: 202,
    details: error => `${statementText(error)}\n\n New Value: ${newValue}`,
  })

/**
 * Inserts or replaces, because TabletDetailsInitialSetup writes no row for these two details and a
 * plain update would be lost.
 */
const writeSyncStatus = (
  detail: 'syncstatus_synced' | 'syncstatus_lastsynced',
  value: string | number,
  location: string,
  subject: string,
  on: Queries,
) =>
  run(
    on.insertInto('tabletdetails').orReplace().values({ id: detail, value }),
    failure(location, `Failed to update ${subject}`, 202),
  )

/** `synced` says that nothing waits to be uploaded. */
export const UpdateTabletSyncedStatus = (synced: boolean, on: Queries = database) =>
  writeSyncStatus('syncstatus_synced', String(synced), 'UpdateTabletSyncedStatus', 'tablet synced status', on)

export const UpdateTabletLastSyncedDate = (time: number, on: Queries = database) =>
  writeSyncStatus('syncstatus_lastsynced', time, 'UpdateTabletLastSyncedDate', 'date of last tablet sync', on)

/** Adds the settings that are missing, and leaves those that are there. */
export async function SettingsTableInitialSetup() {
  const rows = Object.entries(defaults).map(([id, value]) => ({ id, value }))
  await database.insertInto('settings').orIgnore().values(rows).execute()
}

/** The version is written last: it marks the creation as complete. */
export async function TabletDetailsInitialSetup() {
  // Replaces the rows it names, so running it again sets initialdatacachecomplete back to 'false';
  // details not named here keep their values.
  await database
    .insertInto('tabletdetails')
    .orReplace()
    .values([
      { id: 'databaselastupdated', value: Date.now() },
      { id: 'initialdatacachecomplete', value: 'false' },
      { id: 'databaseversion', value: build.CURRENT_VERSION },
    ])
    .execute()
}
