/*
 * Checks how the choice of a tyre and the drop-down searches behave against a small catalogue in a
 * real database. Each test starts from the rows inserted below, and the expected lists follow
 * directly from them, so a changed row can alter the results of several tests. The helpers play a
 * series of choices through chooseTyre and reduce the outcome to open fields and offered texts.
 * Failures are produced by renaming a table, which makes the next query on it throw.
 */
import { beforeEach, expect, test } from 'vitest'
import { rows } from '~test/database'
import { chooseTyre, isLocked, noTyre, offerFor, type IdentityField, type TyreRules } from './tyreCascade'
import { searchBrands, searchPatterns, searchSizes } from './tyreSearch'

// Brand 331 is one that the search leaves out, so 'Nordal old' must not turn up. Brand 3 has an
// encoded quote and a plain percent sign in its name, and no products.
beforeEach(async () => {
  await rows(
    `insert into cache_tyrebranddata (id, name) values (1, 'Nordal'), (2, 'Örn'), (3, 'Nor%27s 50%'), (331, 'Nordal old')`,
  )
  // Size 3 contains 315 only in its key, not in its name. Size 2792 is left out by the search
  // although its name begins with 315.
  await rows(
    `insert into cache_tyresizedata (id, size, sizekey_2) values (1, '315/80R22.5', '3158022.5'), (2, '11R22.5', '11225'), (3, '10.00R20', '315'), (2792, '315 none', '')`,
  )
  // Patterns -1 and 0 belong to no real brand. 'Trek' exists once for brand 1 and once for brand
  // 2.
  await rows(
    `insert into cache_tyrepatterndata (id, pattern_combined, brandid) values (-1, 'NO PATTERN', null), (0, 'PLAIN', 0), (5, 'Trek', 1), (6, 'Haul', 1), (7, 'Trek', 2)`,
  )
  // Pattern 5 is sold only as an obsolete remould. Pattern 6 with 154 and M is sold both new and
  // as a remould, and once without a load index. Brand 2 shares size 1 with brand 1.
  await rows(`insert into cache_otclinks (id, brandid, sizeid, patternid, loadIndex, speedRating, isRemould, isObsolete) values
    (1, 1, 1, 5, '156', 'L', 'true', 'true'), (2, 1, 1, 6, '', 'M', 'false', 'false'), (3, 1, 1, 6, '154', 'M', 'false', 'false'),
    (4, 1, 1, 6, '154', 'M', 'true', 'false'), (5, 2, 2, 7, '150', 'K', 'false', 'false'), (6, 2, 1, 7, '150', 'K', 'false', 'false')`)
})

const all: TyreRules = { isShown: () => true, hasPattern: true, keepsSize: true }
/**
 * Hiding the pattern must also switch off hasPattern, as a form without that field does not look
 * products up by it.
 */
const without = (...hidden: IdentityField[]): TyreRules => ({
  ...all,
  isShown: field => !hidden.includes(field),
  hasPattern: !hidden.includes('pattern'),
})
const choice = (value: number | string, text = String(value)) => ({ value, text })

/**
 * Makes the choices in the given order, each awaited, because every step depends on what the one
 * before it left behind.
 */
async function chosen(rules: TyreRules, ...steps: [IdentityField, number | string | null][]) {
  const tyre = noTyre()
  for (const [field, value] of steps) {
    // The field for new or remould holds a bare number and null clears a field, so neither is
    // wrapped. The cast is needed because the type of the value depends on the field, which is
    // known only at run time here.
    await chooseTyre(tyre, field, (field === 'neworremould' || value === null ? value : choice(value)) as never, rules)
  }
  return tyre
}
/**
 * Lists the shown fields that can be changed, in the order of the keys in noTyre.
 */
const open = (tyre: ReturnType<typeof noTyre>, rules = all) =>
  (Object.keys(tyre.values) as IdentityField[]).filter(field => rules.isShown(field) && !isLocked(tyre, field, rules))
/**
 * Gives the load indexes first and the speed ratings second, as texts only.
 */
const offered = ({ offered }: ReturnType<typeof noTyre>) =>
  [offered.loadindex, offered.speedrating].map(list => list.map(({ text }) => text))

test('each choice opens the next; the catalogue fills in what it leaves no choice of', async () => {
  expect(open(noTyre())).toEqual(['brand'])
  // The speed ratings are still empty because the load index above them has no value yet.
  const begun = await chosen(all, ['brand', 1], ['size', 1], ['pattern', 5])
  expect([open(begun), offered(begun)]).toEqual([
    ['brand', 'size', 'pattern', 'loadindex'],
    [['156', 'UNKNOWN'], []],
  ])
  const remould = await chosen(
    all,
    ['brand', 1],
    ['size', 1],
    ['pattern', 5],
    ['loadindex', '156'],
    ['speedrating', 'L'],
  )
  // Only product 1 fits, a remould, so the field becomes 2 and is locked. That product is
  // obsolete, which is judged in the same step.
  expect([remould.values.neworremould, remould.isObsolete, open(remould).includes('neworremould')]).toEqual([
    2,
    true,
    false,
  ])
  const either = await chosen(
    all,
    ['brand', 1],
    ['size', 1],
    ['pattern', 6],
    ['loadindex', '154'],
    ['speedrating', 'M'],
  )
  // Products 3 and 4 differ only in being new or a remould. Two flags decide nothing, so the field
  // stays empty and open.
  expect([either.values.neworremould, open(either).includes('neworremould')]).toEqual([null, true])
})

test('another brand keeps the size that it has too, and nothing of what follows', async () => {
  const steps: [IdentityField, number | string][] = [
    ['brand', 1],
    ['size', 1],
    ['pattern', 5],
    ['loadindex', '156'],
    ['speedrating', 'L'],
  ]
  // Product 6 sells size 1 under brand 2, so the size survives. The remould value is not among the
  // cleared fields and stays at 2, but it is no longer decided by the catalogue.
  const kept = await chosen(all, ...steps, ['brand', 2])
  expect(kept.values).toMatchObject({
    size: { value: 1 },
    pattern: null,
    loadindex: null,
    speedrating: null,
    neworremould: 2,
  })
  // The last field is open although the speed rating is empty, because a field for new or remould
  // that has a value can be changed.
  expect(open(kept)).toEqual(['brand', 'size', 'pattern', 'neworremould'])
  expect((await chosen({ ...all, keepsSize: false }, ...steps, ['brand', 2])).values.size).toBeNull()
  // Brand 3 has no products, so the size can't be kept even though the rules allow it.
  expect((await chosen(all, ...steps, ['brand', 3])).values.size).toBeNull()
  expect(open(await chosen(all, ...steps, ['brand', null]))).toEqual(['brand', 'neworremould'])
})

// Each case names the hidden fields, the choices made and the two lists expected. Without the
// pattern, brand 1 in size 1 offers the indexes of patterns 5 and 6 together: '', 154 and 156. The
// empty one is shown as NONE and UNKNOWN is put last.
test.each<[string, IdentityField[], [IdentityField, number | string][], unknown]>([
  [
    'the pattern',
    ['pattern'],
    [
      ['brand', 1],
      ['size', 1],
    ],
    [['NONE', '154', '156', 'UNKNOWN'], []],
  ],
  [
    'the size',
    ['size'],
    [
      ['brand', 1],
      ['pattern', 6],
    ],
    [['NONE', '154', 'UNKNOWN'], []],
  ],
  [
    'the brand',
    ['brand'],
    [
      ['size', 2],
      ['pattern', 7],
    ],
    [['150', 'UNKNOWN'], []],
  ],
  [
    'the load index',
    ['loadindex'],
    [
      ['brand', 1],
      ['size', 1],
      ['pattern', 6],
    ],
    [[], ['M', 'UNKNOWN']],
  ],
])('without %s the next field is filled in its place', async (_, hidden, steps, lists) => {
  expect(offered(await chosen(without(...hidden), ...steps))).toEqual(lists)
})

// The pattern is now the last shown field above new or remould, so choosing it triggers the
// decision. Pattern 6 has both kinds and stays open; pattern 5 has only a remould and gives 2.
test('with neither load index nor speed rating the pattern decides on new or remould', async () => {
  const rules = without('loadindex', 'speedrating')
  const tyre = await chosen(rules, ['brand', 1], ['size', 1], ['pattern', 6])
  expect([tyre.values.neworremould, open(tyre, rules)]).toEqual([null, ['brand', 'size', 'pattern', 'neworremould']])
  expect((await chosen(rules, ['brand', 1], ['size', 1], ['pattern', 5])).values.neworremould).toBe(2)
})

test('a choice that can not be followed up is not made, and can be made again', async () => {
  const tyre = await chosen(all, ['brand', 1], ['size', 1])
  await rows('alter table cache_otclinks rename to elsewhere')
  // chooseTyre works on a copy of the values and writes it back only after all queries have
  // succeeded, so the rejected choice leaves no trace.
  await expect(chooseTyre(tyre, 'pattern', choice(5), all)).rejects.toThrow()
  await rows('alter table elsewhere rename to cache_otclinks')
  expect(tyre.values.pattern).toBeNull()
  // The same value must work again. Had the failed attempt stored the pattern, this call would
  // return early as an unchanged choice and offer nothing.
  await chooseTyre(tyre, 'pattern', choice(5), all)
  expect(tyre.offered.loadindex).toHaveLength(2)
})

test('stored work can be corrected like a choice', async () => {
  const tyre = noTyre()
  // The values are set directly, as if read from storage, so no lists have been offered yet.
  Object.assign(tyre.values, {
    brand: choice(1),
    size: choice(1),
    pattern: choice(6),
    loadindex: choice('154'),
    speedrating: choice('M'),
    neworremould: 1,
  })
  await offerFor(tyre, all)
  // Products 3 and 4 fit as new and as remould. Nothing is decided, all six fields are open and
  // the stored 1 stays.
  expect([offered(tyre), open(tyre).length, tyre.values.neworremould]).toEqual([
    [
      ['NONE', '154', 'UNKNOWN'],
      ['M', 'UNKNOWN'],
    ],
    6,
    1,
  ])
})

const names = async (found: Promise<{ text: string }[]>) => (await found).map(({ text }) => text)

test('a search finds quotes, signs and capitals as they are typed', async () => {
  expect(await names(searchBrands('nor'))).toEqual([`Nor's 50%`, 'Nordal'])
  // SQLite by itself ignores case only for ASCII letters, so this covers the letters beyond them.
  expect(await names(searchBrands('öR'))).toEqual(['Örn'])
  expect(await names(searchBrands(`'s 50%`))).toEqual([`Nor's 50%`])
  // A typed percent sign is searched for as a character. As a wildcard it would find every brand.
  expect(await names(searchBrands('%'))).toEqual([`Nor's 50%`])
})

test('a brand narrows the sizes, both the patterns', async () => {
  expect(await names(searchSizes('315', null))).toEqual(['10.00R20', '315/80R22.5'])
  // A brand of 0 counts as no brand, so the text may stand anywhere in the size.
  expect(await names(searchSizes('22.5', 0))).toEqual(['11R22.5', '315/80R22.5'])
  // With a brand the size must begin with the typed text. Brand 1 is sold in 315/80R22.5, but that
  // does not begin with 22.5.
  expect(await names(searchSizes('22.5', 1))).toEqual([])
  expect(await names(searchSizes('315', 1))).toEqual(['315/80R22.5'])
  expect(await names(searchPatterns('tr', 1, 1))).toEqual(['NO PATTERN', 'PLAIN', 'Trek'])
  // Nothing is sold in size 3, so only the two patterns that are always offered remain.
  expect(await names(searchPatterns('tr', 2, 3))).toEqual(['NO PATTERN', 'PLAIN'])
  // A brand of 0 or null means that none is chosen. The patterns -1 and 0 then have to match the
  // typed text as well, and the size plays no part.
  expect(await names(searchPatterns('pl', 0, 1))).toEqual(['PLAIN'])
  expect(await names(searchPatterns('pat', null, 1))).toEqual(['NO PATTERN'])
  // An undefined brand means that the form has no such field, so 'Trek' is found for both brands
  // that sell it in size 1.
  expect(await names(searchPatterns('tr', undefined, 1))).toEqual(['NO PATTERN', 'PLAIN', 'Trek', 'Trek'])
})

// The search passes one text both as description and as alert, and this checks that the error
// carries it to the user.
test('a failed search is told in its own words', async () => {
  await rows('alter table cache_tyresizedata rename to elsewhere')
  await expect(searchSizes('31', 1)).rejects.toMatchObject({
    shown: true,
    message: 'Failed to read tyre size data to update search',
  })
})
