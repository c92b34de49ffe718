/*
 * Builds the tyre catalogue once, when the module loads: patterns hang on brands, and products
 * join a pattern, its brand and a size by id. All draws come from one seeded generator in the
 * order of the statements, so an added or moved draw changes the data after it.
 */
import { Chance, times } from './chance.ts'

const chance = new Chance(11)

const brandNames = [
  'Norvik',
  'Calder',
  'Tarnway',
  'Ostrava Grip',
  'Pellmark',
  'Hexley',
  'Brightlane',
  'Duro d’Arvo',
  'Kestrel',
  'Lindqvist',
  'Marrow',
  'Vantage Road',
  'Quillon',
  'Redfern',
  'Sorrel',
  'Torvald',
  'Umberline',
  'Verity',
  'Wexcombe',
  'Yarrow',
  'Zenner',
  'Ashgrove',
  'Bramwell',
  'Corvane',
  "O'Dell",
  'Eastmoor',
  'Farrier',
  'Glenrock',
]
const words = [
  'Haul',
  'Drive',
  'Steer',
  'Trail',
  'Winter',
  'Site',
  'City',
  'Regio',
  'Cross',
  'Coach',
  'Eco',
  'Max',
  'Grip',
  'Mile',
]

/**
 * Ids follow the order of the names, so a name put in the middle renumbers the later brands and
 * their patterns.
 */
export const brands = brandNames.map((name, place) => ({ id: place + 1, name }))

const madePatterns = brands.flatMap(({ id: brand }) =>
  times(110, place => {
    // "Haul Drive 123" shortens to "HD123".
    const name = `${chance.of(words)} ${chance.of(words)} ${chance.below(900) + 100}`
    return {
      id: brand * 1000 + place,
      pattern: name,
      pattern_Short: chance.in(0.6) ? name.replace(/[a-z ]/g, '') : null,
      tireBrandId: brand,
    }
  }),
)

/** The first two belong to no brand, and the app offers them with every one. */
export const patterns = [
  { id: -1, pattern: 'Unknown', pattern_Short: null, tireBrandId: null },
  { id: 0, pattern: 'Not listed', pattern_Short: null, tireBrandId: 0 },
  ...madePatterns,
]

/**
 * The id packs the three places: 315/80R22.5 is r 2, w 11, p 6, so 2000 + 110 + 7 = 2117, with the
 * key "31580225". More than ten profiles would make ids collide.
 */
export const sizes = [17.5, 19.5, 22.5, 24, 24.5].flatMap((rim, r) =>
  [205, 215, 225, 235, 245, 255, 265, 275, 285, 295, 305, 315, 355, 385, 425, 445].flatMap((width, w) =>
    [45, 55, 60, 65, 70, 75, 80].map((profile, p) => ({
      id: r * 1000 + w * 10 + p + 1,
      size: `${width}/${profile}R${rim}`,
      sizeKey_2: chance.in(0.9) ? `${width}${profile}${rim}`.replace('.', '') : null,
    })),
  ),
)

/** Each pattern is made in up to four sizes. */
export const products = madePatterns.flatMap(({ id: p, tireBrandId: b }, place) =>
  times(4, again => {
    // Drawn anew each time, so one pattern can get the same size twice.
    const s = chance.of(sizes).id
    return {
      Id: place * 4 + again + 1,
      b,
      p,
      s,
      l: chance.in(0.95) ? String(chance.below(40) + 120) : '',
      v: chance.in(0.95) ? chance.of(['J', 'K', 'L', 'M', 'N']) : '',
      r: chance.in(0.2),
      o: chance.in(0.08),
      Ipc: chance.in(0.8) ? `IPC${100000 + place * 4 + again}` : null,
    }
  }),
)

export const favouriteBrands = [1, 2, 5, 9, 25].map(TyreBrandId => ({ TyreBrandId }))
/**
 * Takes places 0, 60 and so on to 540, ten of the 560 sizes.
 */
export const favouriteSizes = sizes.filter((_, place) => place % 60 === 0).map(({ id }) => ({ TyreSizeId: id }))
