/*
 * Keeps the vehicle check questions and the fitter's answers in local tables until the server has
 * the answers. Questions are downloaded and replaced as a whole, then read by list. An answer
 * passes through two states: it is kept as begun while the list is being filled in, and stored as
 * pending once the list is complete. Pending answers are read, posted together, and deleted only
 * after the server accepts them. The signed-in user id is written into each answer and limits
 * every read of answers, so it must be set before either.
 */
import { sql } from 'kysely'
import { device } from '@/device/stores'
import { insertRows } from '@/database/batches'
import { database, transaction, type Queries } from '@/database/connection'
import { failure, timedFailure } from '@/database/log'
import { all, allDecoded, run } from '@/database/query'
import { requiredId, rowsForReplacement, storeRows } from '@/database/rows'
import { encodeText, flagOf, yesOrNo } from '@/database/text'
import { nullIfFailed } from '@/server/failures'
import {
  PostVehicleCheckAnswers,
  pullVehicleCheckQuestions,
  type VehicleCheckAnswerUpload,
  type VehicleCheckQuestion,
} from '@/server/questionnaires'

export interface VehicleCheckAnswer {
  questionId: number
  questionType: number
  /**
   * Null means that the question has no box to tick. The column holds text, so the three values
   * are stored as 'true', 'false' and 'null'.
   */
  answerIsChecked: boolean | null
  answerIsMileage: boolean
  mileage: number | null
  answerText: string | null
  comment: string
  /**
   * Stored as ISO text in UTC. Such texts sort in order of time, which lets GetBegunAnswers
   * compare them as plain strings.
   */
  answerDate: Date
  /**
   * Null is stored as the text 'null', and GetPendingAnswers turns it back before sending.
   */
  answerImage: string | null
  /** The list is complete and waits to be sent. */
  answerPending: boolean
  isStartOfDayAnswer: boolean
  isEndOfDayAnswer: boolean
}

/**
 * Adds or overwrites questions by id and leaves the others alone. Removing questions that the
 * server has dropped is up to the caller, as in GetVehicleCheckQuestions.
 */
export async function UpdateCache_UpdateVehicleCheckQuestions(
  questions: readonly VehicleCheckQuestion[],
  on: Queries = database,
) {
  const location = 'UpdateCache_UpdateVehicleCheckQuestions'
  // The order must match that of the values built for each row below, since they are paired by
  // position.
  const columns = [
    'id',
    'questionText',
    'isStart',
    'isEnd',
    'questionOrder',
    'isImageMandatory',
    'questionType',
  ] as const
  // The text is stored as the server wrote it, without encodeText, so the questions must be read
  // without decoding.
  const rows = rowsForReplacement(
    questions,
    question => [
      requiredId(question.KorvelQuestionId),
      question.QuestionText,
      flagOf(question.Question_IsStart),
      flagOf(question.Question_IsEnd),
      question.QuestionOrder,
      flagOf(question.RequiresImage),
      question.QuestionType,
    ],
    location,
  )
  await storeRows(
    insertRows('insert or replace', 'cache_vehiclecheckquestions', columns, rows),
    failure(location, 'Failed to cache vehicle check questions', 205),
    on,
  )
}

/** Downloads the questions and replaces the stored ones. */
export async function GetVehicleCheckQuestions() {
  // The download comes before the transaction. If it fails, the stored questions are untouched,
  // and the database is not held while waiting for the network.
  const questions = await pullVehicleCheckQuestions()
  // Deleting and storing belong together: if storing fails, the old questions come back instead of
  // leaving an empty table. Both calls need tx to take part in it.
  await transaction(async tx => {
    await DeleteVehicleCheckQuestions(tx)
    await UpdateCache_UpdateVehicleCheckQuestions(questions, tx)
  })
}

const DeleteVehicleCheckQuestions = (on: Queries = database) =>
  run(
    on.deleteFrom('cache_vehiclecheckquestions'),
    timedFailure('DeleteVehicleCheckQuestions', 'Failed to delete vehicle check questions'),
  )

type Ordered = { questionOrder: number | null }
/**
 * A question without an order counts as 0, so in a descending sort it comes after those with a
 * positive order.
 */
const orderOf = ({ questionOrder }: Ordered) => questionOrder ?? 0

/** Sorts the given list in place. */
export const SortVehicleQuestionsDescending = <Question extends Ordered>(questions: Question[]) =>
  questions.sort((first, second) => orderOf(second) - orderOf(first))

/**
 * The flags are stored as text, hence the comparison with 'true'. A question with both flags set
 * is in both lists. The rows come in no promised order, so a caller that needs one has to sort.
 */
const questionsOf = (list: 'isStart' | 'isEnd', on: Queries) =>
  all(
    on.selectFrom('cache_vehiclecheckquestions').selectAll().where(list, '=', 'true'),
    failure('GetVehicleCheckQuestions', 'Failed to get vehicle check questions', 205),
  )

export const GetStartOfDayVehicleCheckQuestions = (on: Queries = database) => questionsOf('isStart', on)
export const GetEndOfDayVehicleCheckQuestions = (on: Queries = database) => questionsOf('isEnd', on)

/**
 * Without an id the database assigns a new one, so completed answers add rows. KeepBegunAnswer
 * passes a fixed id, and orReplace then overwrites the earlier row: fitter 17 and question 1
 * always give -17000001. The formula keeps fitters apart only while question ids stay below
 * 1,000,000.
 */
async function insertAnswer(answer: VehicleCheckAnswer, tx: Queries, id?: number) {
  // Begun answers are inserted here too, so their failures are also reported under this name.
  const location = 'CacheVehicleChecklistAnswers'
  await run(
    tx
      .insertInto('cache_vehiclecheckanswers')
      .orReplace()
      .values({
        id,
        questionId: answer.questionId,
        answerIsChecked: String(answer.answerIsChecked),
        answerIsMileage: flagOf(answer.answerIsMileage),
        mileage: answer.mileage,
        questionType: answer.questionType,
        comment: encodeText(answer.comment),
        answerText: encodeText(answer.answerText ?? ''),
        answerDate: answer.answerDate.toISOString(),
        answerImage: answer.answerImage ?? 'null',
        answerPending: flagOf(answer.answerPending),
        isStartOfDayAnswer: flagOf(answer.isStartOfDayAnswer),
        isEndOfDayAnswer: flagOf(answer.isEndOfDayAnswer),
        userid: device.get('userid'),
      }),
    failure(location, `Failed to insert or update answers for question id: ${answer.questionId}`, 205),
  )
}

/** Only the answers of the fitter who is signed in. */
const isOwn = () => sql<boolean>`userid is ${device.get('userid')}`

/** Stores all answers of a list or none. They replace those that were kept while he was filling it in. */
export const CacheVehicleChecklistAnswers = (answers: readonly VehicleCheckAnswer[], on: Queries = database) =>
  transaction(async tx => {
    // Only rows that are still begun, and only this fitter's, are cleared. Pending answers from
    // earlier lists must survive until the server has them.
    await run(
      tx.deleteFrom('cache_vehiclecheckanswers').where('answerPending', '=', 'false').where(isOwn()),
      failure('CacheVehicleChecklistAnswers', 'Failed to delete begun answers', 205),
    )
    // One at a time on the transaction: the first failure rejects, and both the deletion and the
    // earlier inserts are rolled back.
    for (const answer of answers) await insertAnswer(answer, tx)
  }, on)

/**
 * Keeps an answer of a list that is not complete yet. It is a single statement, since the page can end at any moment:
 * the new row takes the id of the fitter's earlier answer.
 */
export const KeepBegunAnswer = (answer: VehicleCheckAnswer, on: Queries = database) =>
  insertAnswer({ ...answer, answerPending: false }, on, -(Number(device.get('userid')) * 1_000_000 + answer.questionId))

/** Gives what this fitter has filled in of a list since the date. */
export const GetBegunAnswers = (list: 'isStartOfDayAnswer' | 'isEndOfDayAnswer', since: Date, on: Queries = database) =>
  allDecoded(
    on
      .selectFrom('cache_vehiclecheckanswers')
      .selectAll()
      .where('answerPending', '=', 'false')
      .where(list, '=', 'true')
      .where('answerDate', '>=', since.toISOString())
      .where(isOwn()),
    failure('GetBegunAnswers', 'Failed to get begun answers', 205),
  )

/**
 * Reads with all instead of allDecoded, so comments and texts go to the server in their encoded
 * form. The row id travels along, because it decides later which rows are deleted.
 */
export async function GetPendingAnswers(on: Queries = database): Promise<VehicleCheckAnswerUpload[]> {
  const answers = await all(
    on.selectFrom('cache_vehiclecheckanswers').selectAll().where('answerPending', '=', 'true').where(isOwn()),
    failure('GetPendingAnswers', 'Failed to Get Pending Answers', 205),
  )
  return answers.map(answer => ({
    id: answer.id,
    QuestionId: answer.questionId!,
    Answer_Bool: yesOrNo(answer.answerIsChecked),
    Answer_Text: answer.answerText ?? '',
    Answer_Number: answer.mileage,
    Comment: answer.comment ?? '',
    AnswerDate: answer.answerDate!,
    Answer_Image: answer.answerImage === 'null' ? null : answer.answerImage,
  }))
}

/**
 * Deletes exactly the rows that were sent, by id, and not everything pending: an answer stored
 * while the call was running has not reached the server.
 */
async function DeletePendingVehicleCheckAnswer(answers: readonly VehicleCheckAnswerUpload[]) {
  // Each row is a statement of its own. If one fails, those after it stay pending and are sent
  // again.
  for (const { id } of answers) {
    await run(
      database.deleteFrom('cache_vehiclecheckanswers').where('id', '=', id),
      failure('DeletePendingVehicleCheckAnswer', `Failed to Delete Pending Answer ID: ${id}`, 205),
    )
  }
}

/** Answers that the server does not accept go on waiting. */
export async function SendVehicleCheckAnswers(answers: readonly VehicleCheckAnswerUpload[]) {
  // The list is posted as one and accepted or kept as one. A failed call becomes null, and null,
  // false or any other reply leaves all rows in place for the next attempt.
  if ((await nullIfFailed(PostVehicleCheckAnswers(answers))) === true) await DeletePendingVehicleCheckAnswer(answers)
}
