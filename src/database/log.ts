import { localDateTimeText } from '@/device/clock'
import { alert } from '@/device/prompts'
import { database, isOpen, StatementFailed, type Queries } from './connection'
import { isStorageFull } from './open'
import { encodeText, flagOf } from './text'

interface LogEntry {
  file: string
  location: string
  description: string
  details?: unknown
  /** 0 information, 100 no statement could be built, 201 to 205 the database, otherwise a server call's HTTP status. */
  code: number
  isError?: boolean
  isApiCall?: boolean
}

/** Never rejects: an entry that can't be written must not stop the work that it tells of. */
export async function CreateLogEntry(entry: LogEntry, on: Queries = database): Promise<void> {
  const { file, location, description, details = '', code, isError = true, isApiCall = false } = entry
  try {
    await on
      .insertInto('log')
      .values({
        datetime: Date.now(),
        file,
        location,
        iserror: flagOf(isError),
        isapicall: flagOf(isApiCall),
        description,
        details: encodeText(JSON.stringify(details)),
        errorcode: code,
      })
      .execute()
  } catch {
    // Of a full storage he reads already.
    if (isOpen() && !isStorageFull.value) void alert('Failed to create log entry')
  }
}

export const logInfo = (entry: Omit<LogEntry, 'code' | 'isError'>, on?: Queries) =>
  CreateLogEntry({ ...entry, code: 0, isError: false }, on)

/** An error that the log already has. `shown` says that the person has read of it too. */
export class Reported extends Error {
  constructor(
    description: string,
    readonly shown = false,
    cause?: unknown,
  ) {
    super(description, { cause })
  }
}

/** Tells the person, and gives the error to throw. */
export function alertFailure(text: string, cause?: unknown): Reported {
  void alert(text)
  return new Reported(text, true, cause)
}

/** The log entry for an operation that fails. */
export interface Failure {
  file?: string
  location: string
  description: string
  code: number
  details?: (error: unknown) => unknown
  /** The text that the person reads, where he is to know. */
  alert?: string
}

const longestText = 2000

/** The statement of a failed operation with its values, both cut to a length that the log can bear. */
export function statementText(error: unknown): string {
  if (!(error instanceof StatementFailed)) return String(error)
  const values = error.parameters.length ? ` ${JSON.stringify(error.parameters)}` : ''
  return error.sql.slice(0, longestText) + values.slice(0, longestText)
}

export const timedStatement = (error: unknown) =>
  `Time Stamp = ${localDateTimeText()}|   Query: ${statementText(error)}`

/** Without a file the entry names the common one. */
export const failure = (location: string, description: string, code: number, file?: string): Failure => ({
  file,
  location,
  description,
  code,
})

/** An entry that tells the time before the statement. */
export const timedFailure = (location: string, description: string): Failure => ({
  location,
  description,
  code: 205,
  details: timedStatement,
})

export function timedFault(error: unknown): string {
  const { message, stack } = error as Error
  return `Time Stamp = ${localDateTimeText()}|    Error Message: ${message}|    Stack Trace: ${stack}`
}

export const message = (error: unknown) => (error instanceof Error ? error.message : String(error))

/**
 * Logs the error, unless that is done already, and gives the error to throw. It doesn't wait for the entry: inside a
 * transaction that would wait for the transaction's own end.
 */
export function logFailure(error: unknown, failure: Failure): Reported {
  if (error instanceof Reported) return error
  const { file = 'datacommon', location, description, code, details = statementText, alert: alertText } = failure
  void CreateLogEntry({ file, location, description, code, details: details(error) })
  if (alertText) void alert(alertText)
  return new Reported(failure.description, alertText !== undefined, error)
}

const newestKept = 5000

export async function DeleteLogEntries_LimitToThousand(on: Queries = database) {
  try {
    await on
      .deleteFrom('log')
      .where('id', 'not in', on.selectFrom('log').select('id').orderBy('datetime', 'desc').limit(newestKept))
      .execute()
  } catch (error) {
    throw logFailure(error, {
      location: 'DeleteLogEntries_LimitToThousand',
      description: 'Failed to clear down log files',
      code: 204,
    })
  }
}
