import { insertRows } from '@/database/batches'
import { database, transaction, type Queries } from '@/database/connection'
import { failure, timedFailure } from '@/database/log'
import { run } from '@/database/query'
import { id, rowsInPlace, storeRows } from '@/database/rows'
import { flagOf } from '@/database/text'
import { pullVehicleCheckQuestions, type VehicleCheckQuestion } from '@/server/questionnaires'

export async function UpdateCache_UpdateVehicleCheckQuestions(questions: readonly VehicleCheckQuestion[], on: Queries = database) {
  const location = 'UpdateCache_UpdateVehicleCheckQuestions'
  const columns = ['id', 'questionText', 'isStart', 'isEnd', 'questionOrder', 'isImageMandatory', 'questionType'] as const
  const rows = rowsInPlace(questions, question => [
    id(question.KorvelQuestionId), question.QuestionText, flagOf(question.Question_IsStart), flagOf(question.Question_IsEnd),
    question.QuestionOrder, flagOf(question.RequiresImage), question.QuestionType,
  ], location)
  await storeRows(insertRows('insert or replace', 'cache_vehiclecheckquestions', columns, rows),
    failure(location, 'Failed to cache vehicle check questions', 205), on)
}

/** Downloads the questions and puts them in place of the stored ones. */
export async function GetVehicleCheckQuestions() {
  const questions = await pullVehicleCheckQuestions()
  await transaction(async tx => {
    await DeleteVehicleCheckQuestions(tx)
    await UpdateCache_UpdateVehicleCheckQuestions(questions, tx)
  })
}

export const DeleteVehicleCheckQuestions = (on: Queries = database) =>
  run(on.deleteFrom('cache_vehiclecheckquestions'), timedFailure('DeleteVehicleCheckQuestions', 'Failed to delete vehicle check questions'))

type Ordered = { questionOrder: number | null }
const order = ({ questionOrder }: Ordered) => questionOrder ?? 0

/** Both sort the list itself. */
export const SortVehicleQuestionsAscending = <Question extends Ordered>(questions: Question[]) =>
  questions.sort((first, second) => order(first) - order(second))
export const SortVehicleQuestionsDescending = <Question extends Ordered>(questions: Question[]) =>
  questions.sort((first, second) => order(second) - order(first))
