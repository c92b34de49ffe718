/*
 * Stores the risk assessment questions, the job types they belong to and the answers given for a
 * job. Questions and links are downloaded together and written in one transaction, and later reads
 * join the two tables by job type. A form is built in two steps: the parent questions are read
 * first, then passed to PopulateRiskAssessmentChildQuestions. Answers are kept by job and are
 * replaced as a set.
 */
import { database, transaction, type Queries } from '@/database/connection'
import { failure } from '@/database/log'
import { allDecoded, one, run } from '@/database/query'
import { requiredId, wholeWriter, requiredText, textOr } from '@/database/rows'
import { flagOf, flagOrNull } from '@/database/text'
import {
  GetRiskAssessmentQuestionJobTypes,
  GetRiskAssessmentQuestions,
  type RiskAssessmentQuestion,
  type RiskAssessmentQuestionJobType,
} from '@/server/pulls'

/**
 * Not exported, because the links must be written together with their questions;
 * DownloadRiskAssessmentQuestions does both.
 */
const CacheRiskAssessmentQuestionJobTypes = wholeWriter({
  location: 'CacheRiskAssessmentQuestionJobTypes',
  deleteFailure: failure(
    'CacheRiskAssessmentQuestionJobTypes',
    'Unable to delete risk assessment question job types',
    201,
  ),
  table: 'cache_riskassessmentquestionjobtypes',
  columns: ['questionId', 'jobType'],
  // The order of the values has to follow the columns above.
  row: (link: RiskAssessmentQuestionJobType) => [requiredId(link.RiskAssessmentQuestionId), requiredId(link.JobTypeId)],
})

export const CacheRiskAssessmentQuestions = wholeWriter({
  location: 'CacheRiskAssessmentQuestions',
  deleteFailure: failure('CacheRiskAssessmentQuestions', 'Unable to delete risk assessment questions', 201),
  table: 'cache_riskassessmentquestions',
  columns: ['questionId', 'parentQuestionId', 'questionContent', 'type', 'isYesValid', 'isNoValid', 'isMandatory'],
  row: (question: RiskAssessmentQuestion) => [
    requiredId(question.RiskAssessmentQuestionId),
    question.ParentQuestionId ?? null,
    requiredText(question.Content),
    requiredId(question.Type),
    flagOf(question.IsYesValid),
    flagOf(question.IsNoValid),
    flagOf(question.IsMandatory),
  ],
})

/** Stores both lists or neither: without the job types of its questions, work would start without the form. */
export async function DownloadRiskAssessmentQuestions() {
  // Both lists are fetched before the transaction opens, so a failed request touches no table and
  // no transaction stays open while the network is slow.
  const questions = await GetRiskAssessmentQuestions()
  const jobTypes = await GetRiskAssessmentQuestionJobTypes()
  // Both writers must get tx. A failure while writing the job types then also undoes the
  // questions.
  await transaction(async tx => {
    await CacheRiskAssessmentQuestions(questions, tx)
    await CacheRiskAssessmentQuestionJobTypes(jobTypes, tx)
  })
}

/**
 * The inner join drops questions that have no link to the job type. A question linked twice to the
 * same type comes out twice, so callers that list questions have to remove duplicates.
 */
const questionsOf = (jobTypeId: number, on: Queries) =>
  on
    .selectFrom('cache_riskassessmentquestions as question')
    .innerJoin('cache_riskassessmentquestionjobtypes as link', 'link.questionId', 'question.questionId')
    .where('link.jobType', '=', jobTypeId)

/** Tells whether a job of this type begins with the risk assessment. */
export async function RiskAssessmentQuestionsExist(jobTypeId: number, on: Queries = database): Promise<boolean> {
  // One row is enough to know, so nothing is counted. Questions of either type count, and so do
  // child questions that are linked to the job type.
  const question = await one(
    questionsOf(jobTypeId, on).select('question.questionId').limit(1),
    failure('RiskAssessmentQuestionsExist', 'Failed to get count of risk assessment questions', 201),
  )
  return question !== null
}

/**
 * All selected columns belong to the question, so distinct merges the rows of a repeated link:
 * question 4 linked twice to job type 7 is listed once. Keep questionId in the selection, since
 * the child questions are matched by it.
 */
export const GetParentRiskAssessmentQuestionsByTypeAndJobType = (
  type: 1 | 2,
  jobTypeId: number,
  on: Queries = database,
) =>
  allDecoded(
    questionsOf(jobTypeId, on)
      .where('question.type', '=', type)
      .where('question.parentQuestionId', 'is', null)
      .select(['question.questionId', 'questionContent', 'isMandatory', 'isYesValid', 'isNoValid'])
      .distinct(),
    failure('GetParentRiskAssessmentQuestionsByType', 'Failed to get risk assessment questions', 201),
  )

/**
 * Reads the children of all parents in one query. Neither job type nor question type is checked
 * here: a child follows its parent wherever that is used.
 */
const childrenOf = (parents: readonly (number | null)[], on: Queries) =>
  allDecoded(
    on.selectFrom('cache_riskassessmentquestions').selectAll().where('parentQuestionId', 'in', parents),
    failure('GetRiskAssessmentChildQuestionsByParentId', 'Failed to get risk assessment questions', 201),
  )

/** Adds to each question those that follow when it is answered with yes. */
export async function PopulateRiskAssessmentChildQuestions<Parent extends { questionId: number | null }>(
  parents: readonly Parent[],
  on: Queries = database,
) {
  // Without parents there is nothing to look up, and the query is skipped. With parents 1 and 2
  // and children 3 and 4 that both name 1, parent 1 gets both and parent 2 an empty list. Only one
  // level is added; children of children are not read.
  const children = parents.length
    ? await childrenOf(
        parents.map(({ questionId }) => questionId),
        on,
      )
    : []
  return parents.map(parent => ({
    ...parent,
    childQuestions: children.filter(({ parentQuestionId }) => parentQuestionId === parent.questionId),
  }))
}

/**
 * One answer as the form hands it over. For the optional fields, InsertAnswers treats a missing
 * value like null.
 */
export interface Answer {
  /** Only an answer that replaces a stored one has it. */
  answerId?: number | null
  questionId: number
  questionType: 1 | 2
  questionIsParent: boolean
  jobId: string
  isYesSelected?: boolean | null
  riskReductionAction?: string | null
  isRiskReduced?: boolean | null
}

/** Stores all answers or none, so that a second attempt stores none twice. */
export const InsertAnswers = (answers: readonly Answer[], on: Queries = database) =>
  transaction(async tx => {
    // The answers are written one after another. The first failure leaves the loop and rejects the
    // callback, so those written before it are rolled back as well.
    for (const answer of answers) {
      await run(
        tx
          .insertInto('cache_riskassessmentanswers')
          .orReplace()
          .values({
            answerId: answer.answerId ?? null,
            questionId: answer.questionId,
            questionType: answer.questionType,
            questionIsParent: flagOf(answer.questionIsParent),
            jobId: answer.jobId,
            isYesSelected: flagOrNull(answer.isYesSelected ?? null),
            riskReductionAction: textOr(answer.riskReductionAction, null),
            isRiskReduced: flagOrNull(answer.isRiskReduced ?? null),
          }),
        failure('InsertAnswers', 'Failed to insert risk assessment answers', 201),
      )
    }
  }, on)

/** Replaces all answers of the job: those that the fitter has withdrawn are deleted. */
export const ReplaceAnswers = (jobId: string, answers: readonly Omit<Answer, 'jobId'>[], on: Queries = database) =>
  transaction(async tx => {
    // The delete has to come first, or it would remove the new answers too. Both steps get tx, so
    // a failed insert brings the old answers back. An empty list simply clears the job.
    await DeleteRiskAssessmentAnswersByJobId(jobId, tx)
    await InsertAnswers(
      answers.map(answer => ({ ...answer, jobId })),
      tx,
    )
  }, on)

/**
 * The id is compared as text, and the rows come in no fixed order.
 */
export const GetAnswersByJobId = (jobId: string, on: Queries = database) =>
  allDecoded(
    on.selectFrom('cache_riskassessmentanswers').selectAll().where('jobId', '=', String(jobId)),
    failure('GetAnswersByJob', 'Failed to get risk assessment answers', 201),
  )

/**
 * ReplaceAnswers above can use this constant because it is read only when that function runs,
 * after the module has loaded.
 */
export const DeleteRiskAssessmentAnswersByJobId = (jobId: string, on: Queries = database) =>
  run(
    on.deleteFrom('cache_riskassessmentanswers').where('jobId', '=', String(jobId)),
    failure('DeleteRiskAssessmentAnswersByJobId', `Failed to delete risk assessment answers of job ${jobId}`, 201),
  )
