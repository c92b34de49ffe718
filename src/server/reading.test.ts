import { expect, test } from 'vitest'
import { readJson } from './reading'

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
    { IsCasing: 'false', Customer: { isKnown: 'true' } },
    { IsCasing: false, Customer: { isKnown: true } },
  ],
  [{ when: '/Date(1790000000000+0100)/' }, { when: '2026-09-21T14:13:20.000Z' }],
  [
    ['4', null, { Id: '5' }],
    [4, { Id: 5 }],
  ],
  ['false', false],
  // What only looks alike stays.
  [{ BarcodeId: '0071' }, { BarcodeId: '0071' }],
  [{ externalJobId: '9007199254740993' }, { externalJobId: '9007199254740993' }],
  [
    { Comments: '12', Quantity: 2, location: null },
    { Comments: '12', Quantity: 2, location: null },
  ],
])('%j means %j', (sent, meant) => {
  expect(readJson(JSON.stringify(sent))).toEqual(meant)
})
