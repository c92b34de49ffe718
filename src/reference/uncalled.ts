// Nothing calls these today. They stay because the company's people know them by name; each works and is tested.
// One that gets a caller moves to the file that has its like.

import { database, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { failure, timedFailure } from '@/database/log'
import { allDecoded, one, oneDecoded } from '@/database/query'
import { deleteRows } from '@/database/rows'
import { wholeNumber, type Id } from '@/database/text'
import type { Policy } from '@/server/pulls'
import { chosenSuffix } from './descriptions'
import { nameOf } from './jobTypes'
import { storePolicies } from './policies'
import { reasonReader } from './vehicleTypes'

/**
 * The id may come as text: wholeNumber turns '1' into the number that the id column is compared
 * with.
 */
export const GetSizeBySizeId = (sizeId: Id, on: Queries = database) =>
  oneDecoded(
    on.selectFrom('cache_tyresizedata').select(['id', 'size']).where('id', '=', wholeNumber(sizeId)),
    timedFailure('GetSizeBySizeId', 'Failed to get size data'),
  )

/**
 * Gives a text in every case that does not fail, so a caller need not handle null, but has to tell
 * 'Not Found' from a real description.
 */
export async function GetWorkItemTypeDescription_ForWorkItemTypeID(
  workItemType: Id,
  on: Queries = database,
): Promise<string> {
  const row = await oneDecoded(
    on.selectFrom('cache_workitemtypes').select('description').where('id', '=', wholeNumber(workItemType)),
    failure('GetWorkItemTypeDescription_ForWorkItemTypeID', 'Failed to retrive work item type description', 203),
  )
  // The two gaps differ: a type that is not in the table gives 'Not Found', while a stored type
  // whose description is null gives an empty text.
  return row ? (row.description ?? '') : 'Not Found'
}

/** Gives a `WorkClass`, or -1 for an unknown type. */
export async function GetWorkItemTypeClassification_ForWorkItemTypeID(
  workItemType: Id,
  on: Queries = database,
): Promise<number> {
  const row = await one(
    on.selectFrom('cache_workitemtypes').select('classificationid').where('id', '=', wholeNumber(workItemType)),
    failure('GetWorkItemTypeClassification_ForWorkItemTypeID', 'Failed to read work item classification type', 203),
  )
  // A stored type whose classification is null gives -1 as well, so -1 does not prove that the row
  // is missing.
  return row?.classificationid ?? -1
}

export async function GetJobTypeDisplayName_ForJobTypeId(jobTypeId: Id, on: Queries = database): Promise<string> {
  const number = wholeNumber(jobTypeId)
  // An id that yields no whole number is answered here, without a query.
  if (number === null) return 'Unknown'
  // The whole row is read because nameOf builds the name from the type, not from a single column
  // chosen here.
  const type = await oneDecoded(
    on.selectFrom('cache_jobtypes').selectAll().where('id', '=', number),
    failure('GetJobTypeDisplayName_ForJobTypeId', 'Failed to retrive job type description', 203),
  )
  // The suffix is looked up only once the type is found, and on the same connection, so that a
  // caller's transaction covers both reads.
  return type ? nameOf(type, await chosenSuffix(on)) : 'Unknown'
}

export const InitialCachePolicyDetails = (policies: readonly Policy[]) =>
  storePolicies(policies, 'InitialCachePolicyDetails', 'Failed to cache policy details')

/**
 * Takes the policies that are to go, not those that are to stay: given [{ PolicyId: 2 }], it
 * deletes policy 2 and leaves policy 1. Only the ids are used, so the caller needs no other
 * fields.
 */
export const DeleteRemovedPolicyDetails = (policies: readonly Pick<Policy, 'PolicyId'>[]) =>
  deleteRows(
    'cache_policydetails',
    'PolicyId',
    policies.map(({ PolicyId }) => PolicyId),
    failure('DeleteRemovedPolicyDetails', 'Failed to delete old policy details', 205),
  )

/**
 * The argument is the parent's id. Only direct children are found, so a whole tree takes one call
 * for each level. Questions without a parent hold null there, which equals no number in SQL, and
 * so they never appear.
 */
export const GetRiskAssessmentChildQuestionsByParentId = (questionId: number, on: Queries = database) =>
  allDecoded(
    on.selectFrom('cache_riskassessmentquestions').selectAll().where('parentQuestionId', '=', questionId),
    failure('GetRiskAssessmentChildQuestionsByParentId', 'Failed to get risk assessment questions', 201),
  )

/**
 * The reader is built once, when the module loads. Calling it runs the query, on the given
 * connection or the default one, and the caller must expect null as well as a list.
 */
export const GetStatusUpdateReasons_ArrivedAtSite = reasonReader(
  JobStatus.ArrivedOnSite,
  'GetStatusUpdateReasons_ArrivedAtSite',
  'Arrived At Site status',
)

export const GetStatusUpdateReasons_EstCompletion = reasonReader(
  JobStatus.EstimatedCompletion,
  'GetStatusUpdateReasons_EstCompletion',
  'Estimated Completion status update',
)
