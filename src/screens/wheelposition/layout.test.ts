/*
 * Holds both layouts against the lists of fields. The sorted keys keep their duplicates, so a
 * field that is left out or placed twice fails.
 */
import { expect, test } from 'vitest'
import { entriesOf, type Part } from './fields'
import { removedLayout, sectionsOf } from './layout'

const keysOf = (part: Part) => entriesOf(part).map(([key]) => key)

test.each(['default', 'agricultural', 'plant'] as const)('every field has one place on the form of %s', family => {
  // Sections without fields, such as the services, add nothing.
  const placed = sectionsOf(family).flatMap(({ fields = [] }) => fields.map(([key]) => key))
  // The retorque stands among the services.
  expect([...placed, '30MinRetorque'].toSorted()).toEqual(keysOf('work').toSorted())
  expect(
    removedLayout(family)
      .map(([key]) => key)
      .toSorted(),
  ).toEqual(keysOf('removed').toSorted())
})
