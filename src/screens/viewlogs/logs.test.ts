/*
 * Checks the filters of the log and the reading of details against entries that CreateLogEntry
 * stores.
 */
import { expect, test } from 'vitest'
import { CreateLogEntry } from '@/database/log'
import { LoadLogs, readDetails } from './logs'

test('the log is filtered by errors, by server calls, and by both', async () => {
  const entry = { file: 'home', location: 'start', code: 0 }
  await CreateLogEntry({ ...entry, description: 'neither', isError: false })
  // An entry counts as an error unless isError is false. So this one and 'both' leave it out, and
  // the other two have to set it.
  await CreateLogEntry({ ...entry, description: 'error' })
  await CreateLogEntry({ ...entry, description: 'call', isError: false, isApiCall: true })
  await CreateLogEntry({ ...entry, description: 'both', isApiCall: true })
  const listed = async (errors: boolean, apiCalls: boolean) =>
    (await LoadLogs(errors, apiCalls)).map(({ description }) => description)
  expect(
    await Promise.all([listed(false, false), listed(true, false), listed(false, true), listed(true, true)]),
  ).toEqual([['neither', 'error', 'call', 'both'], ['error', 'both'], ['call', 'both'], ['both']])
})

test('the details of an entry have their quotes', async () => {
  // The details go in as an object and come back as JSON text, with the apostrophe as it was.
  await CreateLogEntry({ file: '', location: '', description: '', details: { name: `Dunmere's` }, code: 0 })
  const [entry] = await LoadLogs(false, false)
  expect(await readDetails(entry!.id)).toBe(`{"name":"Dunmere's"}`)
})
