// @vitest-environment jsdom
import { defineComponent, h, ref } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { show, soon } from '~test/page'
import { useScreen } from '@/components/screen'
import { localDateTimeText } from '@/device/clock'
import { device } from '@/device/stores'
import { UpdateCache_UpdateVehicleCheckQuestions } from '@/reference/vehicleCheck'
import type { VehicleCheck as Check } from './day'
import VehicleCheck from './VehicleCheck.vue'

/**
 * Lives outside the component so that the test can switch it while the screen is shown; the render
 * function reads it and passes the change on.
 */
const signingOut = ref(false)
const minutes = 60_000
/**
 * Moves the faked clock and its intervals, then waits 50 real milliseconds for storage and
 * rendering to catch up. That works because setTimeout is not faked.
 */
const pass = async (time: number) => {
  await vi.advanceTimersByTimeAsync(time)
  await new Promise(passed => setTimeout(passed, 50))
}
const list = () => document.querySelector('#modal_vehiclecheck_endofday')

beforeEach(async () => {
  useBackOffice()
  // Month 11 is December, so the day begins ten minutes before midnight on the 21st.
  vi.useFakeTimers({ now: new Date(2026, 11, 21, 23, 50), toFake: ['Date', 'setInterval', 'clearInterval'] })
  device.set('signInDate', localDateTimeText())
  device.set('show_vehiclecheck_end', 'true')
  device.set('endQuestionsAnswered', 'false')
  await UpdateCache_UpdateVehicleCheckQuestions([
    {
      KorvelQuestionId: 1,
      QuestionText: 'Clean?',
      Question_IsStart: false,
      Question_IsEnd: true,
      QuestionOrder: 1,
      QuestionType: 2,
      RequiresImage: false,
    },
  ])
  const check = ref<Check | null>(null)
  show(
    defineComponent(() => {
      useScreen('home', async () => check.value!.SetMidnightCheckInterval(5 * minutes), { uploads: false })
      return () => h(VehicleCheck, { ref: check, signingOut: signingOut.value })
    }),
  )
  // Until the interval exists, moving the clock would trigger nothing, and the first checks would
  // pass without testing anything.
  await soon(() => expect(vi.getTimerCount()).toBe(1))
})
afterEach(() => void vi.useRealTimers())

// With checks every 5 minutes from 23:50, the first wait ends at 23:59 with nothing due. The next
// runs to 00:09 under a sign-out, so the checks at 00:00 and 00:05 stay silent. The one at 00:10
// shows the list, still dated the 21st.
test('past midnight the day is closed once, with what was filled in, and never under a sign-out', async () => {
  await pass(9 * minutes)
  expect(list()).toBeNull()
  signingOut.value = true
  await pass(10 * minutes)
  expect(list()).toBeNull()
  signingOut.value = false
  await pass(5 * minutes)
  await soon(() => expect(list()!.textContent).toContain('End of Day: 21/12/2026'))
  expect(list()!.textContent).toContain('Please complete the end of day questions before proceeding.')

  document.querySelector<HTMLElement>('#answer_1_no')!.click()
  // Two more checks fall due while the list is open; they must not replace it, or the chosen
  // answer would be lost.
  await pass(10 * minutes)
  expect(document.querySelector('#answer_1_no')!.getAttribute('aria-pressed')).toBe('true')
  const comment = document.querySelector<HTMLTextAreaElement>('.comment textarea')!
  comment.value = 'Mud'
  comment.dispatchEvent(new Event('input', { bubbles: true }))
  await soon(async () =>
    expect(await rows('select answerIsChecked, comment, answerPending from cache_vehiclecheckanswers')).toEqual([
      ['false', 'Mud', 'false'],
    ]),
  )

  document.querySelector<HTMLElement>('#button_save')!.click()
  await soon(() => expect([list(), device.get('endQuestionsAnswered')]).toEqual([null, 'true']))
  // Takes back the mark that the questions were answered, so that this flag can't be what keeps
  // the list from returning.
  device.set('endQuestionsAnswered', 'false')
  await pass(10 * minutes)
  expect(list()).toBeNull()
})
