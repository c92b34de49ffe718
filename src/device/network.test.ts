/*
 * Checks that the browser's onLine flag alone decides: a slow 2g connection still counts as a
 * network.
 */
import { expect, test, vi } from 'vitest'
import { CheckNetworkConnection } from './network'

test.each([
  [{ onLine: true }, true],
  [{ onLine: true, connection: { type: 'cellular', effectiveType: '2g' } }, true],
  [{ onLine: false }, false],
])('on the network %j the server is asked: %s', (network, worthTrying) => {
  vi.stubGlobal('navigator', network)
  expect(CheckNetworkConnection()).toBe(worthTrying)
})
