import { patterns } from './catalogue.ts'
import * as known from './fleets.ts'

// What the sample user who always has news finds changed at each later sign-in.

export const fleets = known.fleets.slice(1, 4).map(fleet => ({ ...fleet, FleetName: `${fleet.FleetName} Group` }))

/** No job needs this fleet, so devices delete it. */
export const deactivatedFleets = [known.fleets[19]!.FleetId]

export const sizes = [
  { id: 9001, size: '335/80R20', sizeKey_2: '3358020' },
  { id: 9002, size: '365/85R20', sizeKey_2: '3658520' },
]

export const products = sizes.map(({ id: s }, place) => {
  const { id: p, tireBrandId } = patterns.at(-1)!
  return {
    Id: 90_001 + place,
    b: tireBrandId!,
    p,
    s,
    l: '150',
    v: 'K',
    r: false,
    o: false,
    Ipc: `IPC${190_001 + place}`,
  }
})

const last = known.policies.at(-1)!
export const policies = [
  { ...last, PolicyId: last.PolicyId + 1, PolicyName: 'New year rule', LastModifiedDate: '2026-12-01T10:00:00' },
]

export const policyLinks = fleets.slice(0, 2).map(({ FleetId }, place) => ({
  PolicyMapId: 9001 + place,
  PolicyId: policies[0]!.PolicyId,
  FleetId,
}))
export const deactivatedPolicyLinks = known.policyLinks.slice(0, 3).map(({ PolicyMapId }) => PolicyMapId)
