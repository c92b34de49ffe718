/*
 * Checks readJson against a table of pairs: a value as a server may send it, and the value a
 * reader should find. Later rows hold values that look convertible but must stay as they are.
 */
import { expect, test } from 'vitest'
import { readJson } from './reading'

// The date keeps its instant: the milliseconds already count from UTC, so +0100 shifts nothing.
// '0071' stays text for its leading zero, and '9007199254740993' because its 16 digits exceed the
// 15 that are converted.
test.each([
  [
    { jobStatusId: '4', b: '21', InspectionLocationId: '-1' },
    { jobStatusId: 4, b: 21, InspectionLocationId: -1 },
  ],
  [
    { orderNumber: 4711, driverTelephone: 7700900123 },
    { orderNumber: '4711', driverTelephone: '7700900123' },
  ],
  [
    { IsCasing: 'False', Customer: { isKnown: 'true' } },
    { IsCasing: false, Customer: { isKnown: true } },
  ],
  [{ when: '/Date(1790000000000+0100)/' }, { when: '2026-09-21T14:13:20.000Z' }],
  [
    ['4', null, { Id: '5' }],
    [4, { Id: 5 }],
  ],
  ['false', false],
  [
    { additionalDetails: 4711, make: 500 },
    { additionalDetails: '4711', make: '500' },
  ],
  // What only looks alike stays.
  [
    { Comments: 'true', location: 'false', driverTelephone: 'true' },
    { Comments: 'true', location: 'false', driverTelephone: 'true' },
  ],
  [{ BarcodeId: '0071' }, { BarcodeId: '0071' }],
  [{ externalJobId: '9007199254740993' }, { externalJobId: '9007199254740993' }],
  [
    { Comments: '12', Quantity: 2, location: null },
    { Comments: '12', Quantity: 2, location: null },
  ],
])('%j means %j', (sent, meant) => {
  expect(readJson(JSON.stringify(sent))).toEqual(meant)
})
