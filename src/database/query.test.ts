/*
 * Checks that contains and beginsWith compare typed and stored text literally, ignoring capitals.
 * Each case fills cache_fleetdata, runs both searches on fullname and compares the names found.
 */
import { expect, test } from 'vitest'
import { rows } from '~test/database'
import { database } from './connection'
import { beginsWith, contains } from './query'

/**
 * A null name is never found: instr gives null for it, which is neither above 0 nor 1.
 */
const names = ['O%27Neil 100_A', 'ONeil 100BA', 'Müller & Söhne', 'ÅKERI VÄST', 'Straße 7', null]

// With like, '0_a' would also match the '0BA' in 'ONeil 100BA'. 'straße' matches because both
// sides turn ß into SS.
test.each([
  ["o'n", ['O%27Neil 100_A'], ['O%27Neil 100_A']],
  ['0_a', ['O%27Neil 100_A'], []],
  ['100%', [], []],
  ['on', ['ONeil 100BA'], ['ONeil 100BA']],
  ['MÜLLER', ['Müller & Söhne'], ['Müller & Söhne']],
  ['söhne', ['Müller & Söhne'], []],
  ['åkeri väst', ['ÅKERI VÄST'], ['ÅKERI VÄST']],
  ['straße', ['Straße 7'], ['Straße 7']],
])('%j is found as it was typed, in whatever capitals', async (typed, containing, beginning) => {
  for (const [id, name] of names.entries())
    await rows('insert into cache_fleetdata (id, fullname) values (?, ?)', id, name)
  // Kysely builders are immutable, so each search adds its where to this same unfiltered query.
  const fleets = database.selectFrom('cache_fleetdata').select('fullname')
  const found = async (search: typeof contains) =>
    (await fleets.where(search('fullname', typed)).execute()).map(({ fullname }) => fullname)
  expect([await found(contains), await found(beginsWith)]).toEqual([containing, beginning])
})
