/*
 * Follows an entry through its life: built from questions and begun answers, examined for what it
 * lacks, marked, and turned into the record that the store takes. The two builders fill in neutral
 * defaults, so that a case names just the fields it is about. Entries are plain mutable objects,
 * and the marking test relies on that: it completes them step by step and validates again after
 * each change.
 */
import { expect, test } from 'vitest'
import { answerOf, entriesOf, missingIn, ValidateFields, type Entry, type Question } from './list'

const question = (questionType: number, given: Partial<Question> = {}): Question => ({
  id: 1,
  questionText: '',
  isStart: 'true',
  isEnd: 'false',
  questionType,
  questionOrder: 1,
  isImageMandatory: 'false',
  ...given,
})
const entry = (questionType: number, given: Partial<Entry> = {}): Entry => ({
  question: question(questionType),
  chosen: null,
  text: '',
  comment: '',
  photo: null,
  marked: false,
  ...given,
})

// Type 4 has no row of its own among the kinds, so it falls back to taking either a choice or a
// text. 'x' fails as a number because it becomes NaN, which is not >= 0, while '0' passes.
test.each([
  ['a text', 0, { text: 'Sam' }, true],
  ['no text', 0, {}, false],
  ['a number', 1, { text: '0' }, true],
  ['no number', 1, { text: 'x' }, false],
  ['less than none', 1, { text: '-1' }, false],
  ['a choice', 2, { chosen: false }, true],
  ['no choice', 2, { text: 'left over' }, false],
  ['a mileage', 3, { text: '1234.9' }, true],
  ['no mileage', 3, {}, false],
  ['a choice where a text does too', 4, { chosen: true }, true],
  ['a text where a choice does too', 4, { text: 'None' }, true],
  ['neither', 4, {}, false],
] as const)('%s answers a question of type %i: %o', (_, type, given, isAnswered) => {
  expect(missingIn(entry(type, given))).toBe(isAnswered ? null : 'answer')
})

test('the first row that lacks something is marked; an answer is asked for before a photo', () => {
  const mustShow = question(2, { isImageMandatory: 'true' })
  const entries = [entry(2, { chosen: true }), entry(2, { question: mustShow }), entry(0)]
  expect([ValidateFields(entries), missingIn(entries[1]!)]).toEqual([entries[1], 'answer'])
  entries[1]!.chosen = false
  expect([ValidateFields(entries), missingIn(entries[1]!)]).toEqual([entries[1], 'photo'])
  entries[1]!.photo = 'data:image/jpeg;base64,QUJD'
  expect(ValidateFields(entries)).toBe(entries[2])
  entries[2]!.text = 'Sam'
  expect(ValidateFields(entries)).toBeNull()
  // A mark is set but not taken back: the second entry is complete by now and still marked.
  expect(entries.map(({ marked }) => marked)).toEqual([false, true, true])
})

test('answers as the store takes them', () => {
  const now = new Date()
  // The mileage is cut, not rounded, so 1234.9 gives 1234. The image loses its data URL prefix.
  expect(answerOf(entry(3, { text: '1234.9', photo: 'data:image/jpeg;base64,QUJD' }), 'end', now)).toMatchObject({
    answerIsMileage: true,
    mileage: 1234,
    answerText: null,
    answerImage: 'QUJD',
    answerDate: now,
    isStartOfDayAnswer: false,
    isEndOfDayAnswer: true,
  })
  // A plain number stays text; type 3 alone fills the mileage.
  expect(answerOf(entry(1, { text: '12' }), 'start', now)).toMatchObject({
    answerIsMileage: false,
    mileage: null,
    answerText: '12',
    answerImage: null,
  })
})

test('the highest order comes first, with what was given before', () => {
  const begun = { answerIsChecked: 'false', answerText: '', mileage: null, comment: 'Out', answerImage: 'QUJD' }
  const entries = entriesOf([question(3, { id: 1 }), question(2, { id: 2, questionOrder: 9 })], [
    { ...begun, questionId: 2 },
    { ...begun, questionId: 1, answerIsChecked: 'null', mileage: 1234, answerImage: 'null' },
  ] as never)
  // The stored word 'null' stands for no photo. With an empty answerText, the mileage 1234 fills
  // the text field.
  expect(entries).toMatchObject([
    { question: { id: 2 }, chosen: false, text: '', comment: 'Out', photo: 'data:image/jpeg;base64,QUJD' },
    { question: { id: 1 }, chosen: null, text: '1234', photo: null },
  ])
})
