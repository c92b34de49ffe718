// @vitest-environment jsdom
import { defineComponent, h } from 'vue'
import { beforeEach, expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { setCompany } from '~test/fitter'
import { found, press, show, type } from '~test/page'
import { prompts } from '@/device/prompts'
import RiskAssessment from './RiskAssessment.vue'
import { useRiskAssessment } from './riskAssessment'
import { useScreen } from './screen'

/**
 * Set in setup below, because the composable has to run inside a component while the tests call
 * its function from outside.
 */
let assess: ReturnType<typeof useRiskAssessment>['assessRisks']

beforeEach(async () => {
  setCompany({ RiskAssessmentEnabled: true })
  // Question 2 hangs under question 1 and does not accept No, which is the answer that makes the
  // first form fail.
  await rows(`insert into cache_riskassessmentquestions (questionId, parentQuestionId, questionContent, type, isYesValid, isNoValid, isMandatory)
    values (1, null, 'Soft ground?', 1, 'true', 'true', 'true'), (2, 1, 'Boards in use?', 1, 'true', 'false', 'true'), (3, null, 'Traffic', 2, null, null, null)`)
  // Question 2 has no row of its own here and is still asked for job type 1, through its parent.
  // Job type 2 has no rows at all.
  await rows('insert into cache_riskassessmentquestionjobtypes (questionId, jobType) values (1, 1), (3, 1)')
  show(
    defineComponent({
      setup() {
        const { riskForm, assessRisks } = useRiskAssessment(useScreen('home', async () => {}))
        assess = assessRisks
        return () =>
          riskForm.asked &&
          h(RiskAssessment, {
            form: riskForm.asked,
            close: async () => riskForm.answer(false),
            onSave: () => riskForm.answer(true),
          })
      },
    }),
  )
})

const save = () => press('#button_riskassessment_save')

test('only a form that passes lets work start; a job that the device holds keeps what was said', async () => {
  // Not awaited yet: the promise settles after the form has been filled in and the message
  // answered, and both happen further down.
  const refused = assess(1, '7')
  await press('#btnStart_yes_1')
  await press('#btnStart_no_2')
  await press('#chk_risk_3')
  await save()
  await vi.waitFor(() => expect(prompts).toHaveLength(1))
  expect(document.querySelector('#modal_riskassessment')).toBeNull()
  // The refusal waits for this message to be dismissed, and then the result is null. An empty list
  // would mean something else: that nothing had to be asked.
  prompts[0]!.answer(undefined as never)
  expect(await refused).toBeNull()

  const passed = assess(1, '7')
  // Question 1 and the tick at risk 3 are not touched again. They come from the refused form,
  // which was kept for job '7', so the result below still has Yes for question 1.
  await press('#btnStart_yes_2')
  await press('#btnRisk_yes_3')
  type(await found<HTMLInputElement>('#input_answer_3'), 'Cones')
  await save()
  expect(await passed).toMatchObject([
    { questionId: 1, isYesSelected: true },
    { questionId: 2, isYesSelected: true },
    { questionId: 3, riskReductionAction: 'Cones', isRiskReduced: true },
  ])
  // The second save replaces what the first one stored: three questions leave three rows, not six.
  expect(await rows('select count(*) from cache_riskassessmentanswers')).toEqual([[3]])
})

test('nothing is stored for a job that is not made yet, and its next form is empty', async () => {
  const refused = assess(1)
  await press('#chk_risk_3')
  await save()
  // While there is no prompt yet, prompts[0] is undefined and the access throws, so waitFor tries
  // again until the message can be answered.
  await vi.waitFor(() => prompts[0]!.answer(undefined as never))
  expect(await refused).toBeNull()
  expect(await rows('select * from cache_riskassessmentanswers')).toEqual([])
  const passed = assess(1)
  // Saving at once is enough to pass. Had the tick from the refused form been kept, this one would
  // be refused in the same way.
  await save()
  expect(await passed).toHaveLength(1)
})

test('where the company has none, or none for this type of job, nothing is asked', async () => {
  expect(await assess(2)).toEqual([])
  // Job type 1 does have questions, so the empty list now comes from the missing company setting.
  setCompany({})
  expect(await assess(1)).toEqual([])
})
