/*
 * Checks the reading of axle texts such as "2S;4D;" into a list of axles, and the writing of such
 * texts from axles. Much of it pins down how odd input is read, because a token with unknown
 * letters or no count still yields an axle instead of an error.
 */
import { expect, test } from 'vitest'
import { rows } from '~test/database'
import { ConvertAxleConfigString, RevertAxleConfigString } from './axleConfig'

/** Each axle as its count and type. */
const read = (osvaxleconfig: string | null) =>
  ConvertAxleConfigString({ osvaxleconfig })?.map(({ numTyres, axleType }) => `${numTyres} ${axleType}`) ?? null

test('every type is written as it is read', () => {
  // One token for each type. In 4SD the D rules out axle_steer and the S rules out axle_drive, so
  // the search goes on to axle_steer_drive.
  const text = '2S;2D;4F;4SD;2T;4TL;2TS;4SL;2X;'
  const axles = ConvertAxleConfigString({ OsvAxleConfig: text, VehicleId: 7 })!
  expect(axles.map(({ axleType }) => axleType)).toEqual([
    'axle_steer',
    'axle_drive',
    'axle_free_rolling',
    'axle_steer_drive',
    'axle_trailer',
    'axle_trailer_lift',
    'axle_trailer_steer',
    'axle_steer_lift',
    'axle_spare',
  ])
  expect(axles[8]).toEqual({ axleOrder: 8, axleType: 'axle_spare', numTyres: 2, vehicleId: 7 })
  expect(RevertAxleConfigString(axles.map(({ numTyres, axleType }) => ({ numWheels: numTyres!, axleType })))).toBe(text)
})

// Only the first character is the count, so 12S gives 1 and a leading space gives none. Empty
// tokens are dropped, which makes ";;" an empty list and not null. Where letters fit several types
// the first in the table wins, as in 2SF; where each is barred, as in 2SDL, the axle has no type.
test.each([
  [null, null],
  ['', null],
  ['NULL', null],
  [';;', []],
  [';;2s;;2U', ['2 axle_steer', '2 axle_free_rolling']],
  ['12S; 2S;S2', ['1 axle_steer', 'undefined axle_steer', 'undefined undefined']],
  ['2SF;2DT;2SDF;2TX;2LX', ['2 axle_steer', '2 axle_drive', '2 axle_free_rolling', '2 axle_trailer', '2 axle_spare']],
  ['2L;2;2SDL;2SDT', Array(4).fill('2 undefined')],
])('%j', (text, axles) => expect(read(text)).toEqual(axles))

test("the server's field comes first, unless it is empty", () => {
  const osvaxleconfig = '4D;'
  expect(ConvertAxleConfigString({ OsvAxleConfig: '', osvaxleconfig })).toHaveLength(1)
  // The text NULL is not empty, so it is chosen and ends the reading before the other field is
  // looked at.
  expect(ConvertAxleConfigString({ OsvAxleConfig: 'NULL', osvaxleconfig })).toBeNull()
})

test('what is no text is logged', async () => {
  expect(() => ConvertAxleConfigString({ OsvAxleConfig: 2 as never })).toThrow()
  expect(await rows('select location, errorcode from log')).toEqual([['ConvertAxleConfigString', 0]])
})

test('an axle is written by either name of its type, and without one by its count', () => {
  expect(
    RevertAxleConfigString([
      { numWheels: 2, type: 'axle_drive' },
      { numWheels: 4, axleType: 'other' },
      { numWheels: 1 },
    ]),
  ).toBe('2D;4;1;')
})
