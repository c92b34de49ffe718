// @vitest-environment jsdom
import { defineComponent, h } from 'vue'
import { beforeEach, expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { show } from '~test/page'
import { prompts } from '@/device/prompts'
import { useScreen } from './screen'
import { useStartQuestions } from './startQuestions'
import StartQuestions from './StartQuestions.vue'

let questions: ReturnType<typeof useStartQuestions>

beforeEach(async () => {
  await rows(`insert into cache_fleetdata (id, isOnStop) values (1, 'true'), (2, 'false')`)
  show(
    defineComponent({
      setup() {
        questions = useStartQuestions(useScreen('newjob', async () => {}))
        return () => h(StartQuestions, { questions })
      },
    }),
  )
})

const answer = (yes: boolean) =>
  vi.waitFor(() => {
    // Reading kind throws as long as no prompt is open, and that makes waitFor try again.
    if (prompts[0]!.kind === 'question') prompts[0]!.answer(yes)
  })

test('only a fleet on stop is asked about; the device does not hold every fleet', async () => {
  // Fleet 2 is stored as not on stop and fleet 3 has no row. Both give an empty list without a
  // prompt, so these calls can be awaited directly.
  expect([await questions.ask(2, 1), await questions.ask(3, 1)]).toEqual([[], []])
  // The promise stays open until the prompt is answered, so it is awaited after that. No gives
  // null, and Yes gives the empty list that lets work go on.
  const refused = questions.ask(1, 1)
  await answer(false)
  expect(await refused).toBeNull()
  const wanted = questions.ask(1, 1)
  await answer(true)
  expect(await wanted).toEqual([])
})
