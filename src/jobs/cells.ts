/*
 * Describes how single form fields map to columns of a work item. Each function takes a column and
 * gives a cell with both directions: from the stored value to the shown one, and back.
 */
import type { Schema } from '@/database/schema/schema'
import { encodeText, flagOf, flagOrNull, wholeNumber, yesOrNo } from '@/database/text'

type Stored = string | number | null

/** How a value of a form is stored in a work item. */
export interface Cell<Value> {
  column: keyof Schema['workitems']
  shown: (stored: Stored) => Value
  stored: (value: Value) => Stored
}

type Column = Cell<unknown>['column']

const text = (stored: Stored) => String(stored ?? '')

export const reading = (column: Column): Cell<string> => ({
  column,
  shown: text,
  // Without this check an empty field would be stored as 0, since Number('') is 0.
  stored: typed => (typed === '' ? null : Number(typed)),
})
/**
 * Only the text 'true' shows a tick; null shows none.
 */
export const tick = (column: Column): Cell<boolean> => ({ column, shown: stored => stored === 'true', stored: flagOf })
export const choice = (column: Column): Cell<number | null> => ({ column, shown: wholeNumber, stored: wholeNumber })
export const words = (column: Column): Cell<string> => ({ column, shown: text, stored: encodeText })
export const wordsOrNull = (column: Column): Cell<string> => ({
  column,
  shown: text,
  // Unlike in words, an empty field becomes null here.
  stored: typed => (typed === '' ? null : encodeText(typed)),
})
export const answer = (column: Column): Cell<boolean | null> => ({ column, shown: yesOrNo, stored: flagOrNull })
