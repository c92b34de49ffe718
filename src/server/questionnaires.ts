/*
 * Fetches the questions of the vehicle check and sends back the answers to it and to the risk
 * assessment. The questions come through an endpoint built at load time, while the two senders
 * build their call anew each time, with the given answers as its body. The vehicle check wraps its
 * answers in an object and sends JSON; the risk assessment passes the bare array in the 'address'
 * form.
 */
import { endpoint, wholeListOf } from './endpoint'
import { callServer } from './transport'

export interface VehicleCheckQuestion {
  KorvelQuestionId: number
  QuestionText: string
  Question_IsStart: boolean
  Question_IsEnd: boolean
  QuestionOrder: number
  RequiresImage: boolean
  QuestionType: number
}

export interface VehicleCheckAnswerUpload {
  id: number
  QuestionId: number
  Answer_Bool: boolean | null
  Answer_Text: string
  Answer_Number: number | null
  Comment: string
  AnswerDate: string
  Answer_Image: string | null
}

export interface RiskAssessmentAnswer {
  /**
   * The literal type admits no other number, so an answer that already has an id of its own does
   * not compile.
   */
  RiskAssessmentAnswerId: 0
  QuestionId: number
  QuestionType: number
  QuestionIsParent: boolean
  JobId: string
  IsYesSelected: boolean | null
  RiskReductionAction: string | null
  IsRiskReduced: boolean | null
  UserId: number | null
  CompanyId: number | null
}

export const pullVehicleCheckQuestions = endpoint<VehicleCheckQuestion[]>(
  '/TabletAPI/CacheKorvelQuestions',
  ['apicommon', 'GetVehicleCheckQuestions'],
  { take: wholeListOf<VehicleCheckQuestion> },
)

/** Gives whether the server has accepted the answers. */
export const PostVehicleCheckAnswers = (answers: readonly VehicleCheckAnswerUpload[]) =>
  callServer<boolean>(
    {
      path: '/TabletAPI/CreateKorvelAnswer',
      form: 'json',
      body: { answers },
      // Counts no content and the boolean true as accepted. Any other answer, such as false, null
      // or an object, gives false and does not throw, so the caller has to check the result.
      take: (answer: unknown, hasNoContent) => hasNoContent || answer === true,
    },
    'apicommon',
    'PostVehicleCheckAnswers',
  )

export const SendRiskAssessmentAnswers = (answers: readonly RiskAssessmentAnswer[]) =>
  callServer<string>(
    { path: '/KorvelAPI/SaveRiskAssessmentAnswers', form: 'address', body: answers, answer: 'text' },
    'apicommon',
    'SendRiskAssessmentAnswers',
  )
