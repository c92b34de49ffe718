/*
 * Reports job statuses to the server: one update with all its details, or a plain list of the jobs
 * that have reached the device. PushStatusUpdate sends through sendUpdate, which reshapes the
 * record into the form fields, and then writes a log entry. The batch call goes to callServer
 * directly and sends each id as a part of its own under the same name.
 */
import { JobStatus } from '@/database/kinds'
import { logInfo } from '@/database/log'
import { wholeNumber } from '@/database/text'
import { endpoint } from './endpoint'
import { callServer, type Field } from './transport'

export interface StatusUpdateRecord {
  jobId: Field
  statusId: number | string
  comments?: string | null
  depotId?: Field
  createdDate?: Date | string | number | null
  eta?: Field
  reasonId?: Field
  rejectionTypeId?: Field
  /** Another name for it, which queued updates use. */
  rejectionid?: Field
  appVersion?: string | null
  /** Only the log uses it. */
  transactionCount?: number | null
}

const sendUpdate = endpoint<unknown, [update: StatusUpdateRecord]>(
  '/TabletAPI/PushStatusUpdate_JSON',
  ['backgroundupload', 'PushStatusUpdate'],
  {
    form: 'form',
    // The text 'null' in comments becomes a real null. An absent date also becomes null, because
    // new Date(undefined) would be an invalid date and new Date(null) the start of 1970. An empty
    // or zero rejectionTypeId gives way to rejectionid.
    fields: ({
      jobId,
      statusId,
      comments,
      depotId,
      createdDate,
      eta,
      reasonId,
      rejectionTypeId,
      rejectionid,
      appVersion,
    }) => {
      // The number serves the two comparisons below, while statusId goes out as it came. The eta
      // travels under one of two names depending on the status, and for other statuses both are
      // null.
      const status = wholeNumber(statusId)
      return {
        jobId,
        statusId,
        comments: comments === 'null' ? null : comments,
        depotId,
        createdDate: createdDate === null || createdDate === undefined ? null : new Date(createdDate),
        eta: status === JobStatus.EstimatedCompletion ? eta : null,
        longitude: 0,
        lattitude: 0,
        etaToSite: status === JobStatus.EtaToSite ? eta : null,
        reasonId,
        rejectionTypeId: rejectionTypeId || rejectionid,
        tabletVersionNumber: appVersion,
      }
    },
  },
)

export async function PushStatusUpdate(update: StatusUpdateRecord) {
  // Awaited before the log entry, so if it rejects, no entry is written and the error reaches the
  // caller.
  await sendUpdate(update)
  const { statusId, transactionCount: count } = update
  // Tests for null and undefined and not for truth, so a count of 0 is logged too, as "Before: 0
  // After: 1".
  const isCounted = Number(statusId) === JobStatus.Rejected && count !== null && count !== undefined
  await logInfo({
    file: 'backgroundupload',
    location: 'PushStatusUpdate',
    description: isCounted ? 'Transaction Count Increment' : 'N/A WMS',
    details: isCounted ? `Before: ${count} After: ${Number(count) + 1} | ${JSON.stringify(update)}` : 'N/A WMS',
    isApiCall: true,
  })
}

/** Tells the server which jobs have reached the device. */
export const BatchStatusUpdate_RecievedByTablet = (recievedJobIds: readonly (number | string)[]) =>
  callServer<unknown>(
    {
      path: '/TabletAPI/UpdateStatus_ReceivedByDevice_ForListOfJobs',
      form: 'multipart',
      parts: recievedJobIds.map(id => ['jobIdList[]', String(id)] as const),
    },
    'jobstodo',
    'ConfirmRecievedJobs',
  )
