/*
 * Builds the database group by group, each in its own transaction, so a failing table undoes its
 * group but not those committed before. The first group is filled with its dating rows before it
 * commits; the other groups, the settings and the tablet details follow in that order. An error
 * ends the run at once.
 */
import { alert } from '@/device/prompts'
import { transaction, type Queries } from './connection'
import { addDatingRows, UpdateTableNameTranslations } from './dating'
import { Reported } from './log'
import { groups, type TableName } from './schema/schema'
import { SettingsTableInitialSetup, TabletDetailsInitialSetup } from './settings'
import { completeTable } from './tables'

async function CreateDatabaseTable(name: TableName, on: Queries) {
  try {
    await completeTable(name, on)
  } catch (error) {
    // There may be no log table yet.
    console.log(error, `Failed to create ${name}`)
    void alert(`Failed to create ${name}`)
    // Passes true because an alert has been raised; `initialiseDating` raises none and passes
    // false.
    throw new Reported(`Failed to create ${name}`, true, error)
  }
}

async function initialiseDating(on: Queries) {
  try {
    await addDatingRows(on)
  } catch (error) {
    const description = "Failed to initialise 'cache_lastupdated' table"
    console.log(error, description)
    throw new Reported(description, false, error)
  }
}

const createGroup = (group: object, andThen?: (tx: Queries) => Promise<void>) =>
  transaction(async tx => {
    for (const name of Object.keys(group) as TableName[]) await CreateDatabaseTable(name, tx)
    // Runs inside the same transaction, so the tables and their first rows are stored together or
    // not at all.
    await andThen?.(tx)
  })

/** Creates all tables. It can run again where the page ended in the middle of it, or where tables lack columns. */
export async function SetupDatabase() {
  const [dating, ...others] = groups
  await createGroup(dating, initialiseDating)
  await UpdateTableNameTranslations()
  for (const group of others) await createGroup(group)
  await SettingsTableInitialSetup()
  await TabletDetailsInitialSetup()
}
