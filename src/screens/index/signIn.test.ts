import { expect, test } from 'vitest'
import { CallFailed } from '@/server/failures'
import { refusalOf } from './signIn'
import { signInTexts } from './texts'

test.each([
  [401, '', { warning: 'Invalid username or password.' }],
  [402, '', { warning: 'This account is not active.' }],
  [403, '"UNSUPPORTED version"', { warning: 'UNSUPPORTED version' }],
  [403, 'D$&7', { warning: 'This account is currently locked to another device (Serial: D$&7).' }],
  [409, 'D7', { alert: expect.stringMatching(/^Your account is locked .*\n\n.*\(Serial: D7\)/) as string }],
  [0, '', { warning: 'Unable to connect to server!' }],
  [500, '', { warning: 'Internal Server Error. Code 500' }],
  [502, '', {}],
])('a login refused with %i %s', (status, responseText, shown) => {
  expect(refusalOf(new CallFailed({ kind: 'error', status, statusText: '', responseText }), signInTexts.english)).toEqual(shown)
})
