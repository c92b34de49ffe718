/*
 * Checks how the lists of the back office get into the cache tables of the device, and what a bad
 * answer leaves there. A test usually sets the answer for a path, runs the function that stores
 * the list, and compares the rows by plain SQL, where many texts are still encoded, such as %27
 * for an apostrophe. Some of these functions pull their list themselves, while others are handed
 * one. They also differ in what an empty list means: the dated lists keep their rows, the whole
 * lists are emptied.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { answers, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { device, session } from '@/device/stores'
import { UpdateTabletSetting } from '@/database/settings'
import { CallFailed } from '@/server/failures'
import { UpdateCache_TyreBrandData, UpdateCache_TyrePatternData, UpdateCache_TyreSizeData } from './catalogue'
import * as choices from './choices'
import * as descriptions from './descriptions'
import { GetCommonTyreDropdownValues, UpdateCache_CommonBrands, UpdateCache_CommonSizes } from './favourites'
import { UpdateCachedFleets } from './fleets'
import { DeletePolicies, DeletePolicyFleetLinks, UpdatePolicyDetails, UpdatePolicyFleetLinks } from './policies'
import { UpdateCache_OtcTyreLinks } from './products'
import { CacheRiskAssessmentQuestions } from './riskAssessment'
import { StoreVehicleTypes } from './vehicleTypes'

beforeEach(() => useBackOffice())

const brands = () => rows('select * from cache_tyrebranddata order by id')
/**
 * The table must have its row in `cache_lastupdated` already, with null until it is first dated. A
 * missing row would throw here and not give null.
 */
const date = async (table: string) =>
  (await rows('select lastupdated from cache_lastupdated where name = ?', table))[0]![0]
const log = () => rows('select location, description, errorcode from log')
const path = '/TabletAPI/GetBulkTyreBrands'

test('a dated list is written over the stored rows, dated and indexed', async () => {
  // The answer holds brand 1 but not 900, which shows the difference between the two kinds of
  // refresh: `false` writes over brand 1 and keeps 900.
  await rows(`insert into cache_tyrebranddata values (1, 'Old'), (900, 'Withdrawn')`)
  await answers(path, { Data: [{ id: 1, name: `O'Dell "HD"` }] })
  // Fixes the date that is stored with the list. Only `Date` is faked, so timers run on while the
  // refresh is awaited.
  vi.useFakeTimers({ now: 5000, toFake: ['Date'] })
  await UpdateCache_TyreBrandData(0, false)
  vi.useRealTimers()
  expect(await brands()).toEqual([
    [1, 'O%27Dell %22HD%22'],
    [900, 'Withdrawn'],
  ])
  expect(await date('cache_tyrebranddata')).toBe(5000)
  expect(await rows(`select name from sqlite_master where type = 'index' and name like 'index_%'`)).toEqual([
    ['index_brandname'],
  ])
  // A complete refresh does not keep stored rows beside the new list, so one brand is left of the
  // two.
  await UpdateCache_TyreBrandData(0, true)
  expect(await brands()).toHaveLength(1)
})

// The last column is the expected error, or null where the refresh has to succeed without a
// change. In the last case one record has no name and the other no id, so there is nothing at all
// to store.
test.each([
  ['nothing new', { body: { Data: [] } }, null],
  ['no list', { body: { Data: null } }, null],
  ['no data', { body: {} }, null],
  ['a failed pull', { status: 500 }, CallFailed],
  ['records that can not be read', { body: { Data: [{ id: 2 }, { name: 'No id' }] } }, Error],
])('%s leaves the rows and their date, on a complete refresh too', async (_, answer, failure) => {
  await rows(`insert into cache_tyrebranddata values (1, 'Kept')`)
  await control('answers', { path, ...answer })
  // Asks for a complete refresh because that is the one that removes rows: it must not do so
  // before it has a list to put in their place.
  const refresh = UpdateCache_TyreBrandData(0, true)
  await (failure ? expect(refresh).rejects.toThrow(failure) : refresh)
  expect(await brands()).toEqual([[1, 'Kept']])
  expect(await date('cache_tyrebranddata')).toBeNull()
})

// A name of null can be read but not stored. Unlike a list of which nothing can be read, this is
// no failure, even where it is the only record.
test('a record that is no row is left out and logged, alone too', async () => {
  await answers(
    path,
    {
      Data: [
        { id: 1, name: 'Good' },
        { id: 2, name: null },
      ],
    },
    { Data: [{ id: 2, name: null }] },
  )
  await UpdateCache_TyreBrandData(0, false)
  // The second answer holds just the bad record. Both calls succeed and each logs it once, which
  // makes the two lines expected below.
  await UpdateCache_TyreBrandData(0, false)
  expect(await brands()).toEqual([[1, 'Good']])
  expect(await log()).toEqual(Array(2).fill(['UpdateCache_TyreBrandData', 'Failed to generate SQL query', 100]))
})

test('sizes, patterns and fleets as rows', async () => {
  await answers('/TabletAPI/GetBulkTyreSizes', { Data: [{ id: 1, size: '295/80R22.5', sizeKey_2: null }] })
  await UpdateCache_TyreSizeData(0, false)
  expect(await rows('select * from cache_tyresizedata')).toEqual([[1, '295/80R22.5', null]])
  // The short name goes in brackets behind the pattern, as in 'Haul 1 (H1)'. Where it is null, an
  // empty text is stored and the brackets are left out.
  const pattern = { pattern: 'Haul 1', tireBrandId: 3 }
  await answers('/TabletAPI/GetBulkTyrePatterns', {
    Data: [
      { id: 1, ...pattern, pattern_Short: 'H1' },
      { id: 2, ...pattern, pattern_Short: null },
    ],
  })
  await UpdateCache_TyrePatternData(0, false)
  expect(await rows('select * from cache_tyrepatterndata')).toEqual([
    [1, 'Haul 1', 'H1', 'Haul 1 (H1)', 3],
    [2, 'Haul 1', '', 'Haul 1', 3],
  ])
  const fleet = {
    CompanyId: 3,
    Active: true,
    OnStop: false,
    CreateFollowUpJobs: false,
    ThirdPartyFleetId: null,
    VehicleCreationAllowed: true,
  }
  // Each line has the code as sent, the code as stored, the full name as stored and the name as
  // sent. A code of null is stored as the text 'null' but does not get into the full name, and
  // without a name the code stands there alone in its brackets.
  const fleets = [
    ['HX1', 'HX1', 'Haulage [HX1]', 'Haulage'],
    ['', '', 'Haulage', 'Haulage'],
    [null, 'null', 'Haulage', 'Haulage'],
    ['HX1', 'HX1', '[HX1]', null],
  ] as const
  await answers(
    '/KorvelFleetAPI/LoadOwnedAndAccessibleNetworkFleets',
    fleets.map(([FleetCode, , , FleetName], place) => ({ ...fleet, FleetId: place, FleetName, FleetCode })),
  )
  await UpdateCachedFleets(0, false)
  expect(
    await rows('select fleetcode, fullname, isOnStop, allowFollowupWork, ThirdPartyFleetId from cache_fleetdata'),
  ).toEqual(fleets.map(([, code, name]) => [code, name, 'false', 'false', null]))
})

test('favourites are what the catalogue holds of them; a failed pull keeps the old ones', async () => {
  await rows(`insert into cache_tyrebranddata values (1, 'O%27Dell'), (2, 'B'), (3, 'C')`)
  await rows(`insert into cache_tyresizedata values (7, 'S', 'K')`)
  // Brand 99 is not in the catalogue and must not appear among the favourites, and neither must
  // brand 2, which is no favourite.
  await answers('/TabletAPI/GetCompanyBrandFavourites', [{ TyreBrandId: 1 }, { TyreBrandId: 3 }, { TyreBrandId: 99 }])
  await answers('/TabletAPI/GetCompanySizeFavourites', [{ TyreSizeId: 7 }])
  await UpdateCache_CommonBrands()
  await UpdateCache_CommonSizes()
  // The second pull of the brands fails, so the two brands read below are still those of the
  // first.
  await control('answers', { path: '/TabletAPI/GetCompanyBrandFavourites', status: 500 })
  await expect(UpdateCache_CommonBrands()).rejects.toThrow(CallFailed)
  expect(await GetCommonTyreDropdownValues()).toEqual({
    brands: [
      { brandId: 1, brandName: "O'Dell" },
      { brandId: 3, brandName: 'C' },
    ],
    sizes: [{ sizeId: 7, sizeName: 'S' }],
  })
})

// The texts are those expected in the table. Reason 3 has null in French and an empty text in
// German, and both fall back on the server's own description. Reason 4 has no text at all and is
// stored with an empty one. Only the French row expects its apostrophes encoded.
test.each([
  ['english', ["Driver's", '"Cut"', "Old 'un", '']],
  ['french', ['D%27un', '"Coupé"', 'Old %27un', '']],
  ['german', ["Fahrer's", '"Schnitt"', "Old 'un", '']],
])('descriptions in %s, or as the server calls it, and a reason by each of its names', async (language, texts) => {
  await UpdateTabletSetting('language', language)
  await answers('/TabletAPI/GetRemovalReasons', [
    { RemovalReasonIndexId: 1, Description: "Driver's", Description_fr: "D'un", Description_de: "Fahrer's" },
    { RemovalReasonIndexId: 2, Description: '"Cut"', Description_fr: '"Coupé"', Description_de: '"Schnitt"' },
    { RemovalReasonIndexId: 3, Description: "Old 'un", Description_fr: null, Description_de: '' },
    { RemovalReasonIndexId: 4, Description: null, Description_fr: null, Description_de: null },
  ])
  await descriptions.UpdateCache_TyreRemovalReasons()
  expect((await rows('select description from cache_tyreremovalreasons order by id')).flat()).toEqual(texts)
  // Looks the reasons up by names of all three languages, whichever one is stored, and once by an
  // encoded name. The empty text and 'null' must find nothing, although reason 4 has an empty
  // description.
  const ids = ['"Cut"', '"Coupé"', '%22Schnitt%22', "D'un", "Old 'un", '', 'null'].map(text =>
    descriptions.GetTyreRemovalReasonId_ForDescription(text),
  )
  expect(await Promise.all(ids)).toEqual([2, 2, 2, 1, 3, null, null])
})

test('a list that can not be translated keeps no other from it', async () => {
  await answers('/TabletAPI/GetCasingDestinations', [
    { CasingDestinationId: 1, Description: 'Scrap', Description_de: 'Schrott' },
  ])
  // Makes one of the lists fail, to show that the casing destinations are translated all the same.
  await control('answers', { path: '/TabletAPI/GetWorkItemTypes', status: 500 })
  await UpdateTabletSetting('language', 'german')
  device.set('CurrentLanguage', 'german')
  await descriptions.translateLists()
  expect(await rows('select description from cache_casingdestinations')).toEqual([['Schrott']])
  // The session keeps the language for as long as a list is still to be translated into it. The
  // second run, with the path answering again, clears the note.
  expect(session.get('untranslatedLists')).toBe('german')
  await control('answers', { path: '/TabletAPI/GetWorkItemTypes' })
  await descriptions.translateLists()
  expect(session.get('untranslatedLists')).toBeNull()
})

test.each([
  ['GetRemovalReasons', descriptions.UpdateCache_TyreRemovalReasons],
  ['GetCasingDestinations', descriptions.UpdateCache_CasingDestinations],
])('%s of which nothing can be read is a failure, to be repeated', async (name, write) => {
  // The only record has no id. An answer with records of which none is readable must reject, so
  // that it is not taken for an empty list.
  await answers(`/TabletAPI/${name}`, [{ Description: 'No id' }])
  await expect(write()).rejects.toThrow('No record could be read')
})

// The ids 9 and 2 are out of order on purpose: rows sorted by id would come back the other way
// round.
test('the whole lists replace their tables in the order of the server, or leave them', async () => {
  const list = [
    { KorvelSiteConditionId: 9, Condition: `"Wet" it's` },
    { KorvelSiteConditionId: 2, Condition: 'Ice' },
  ]
  await choices.CacheSiteConditions(list)
  expect(await rows('select * from cache_siteconditions order by rowid')).toEqual([
    [9, '%22Wet%22 it%27s'],
    [2, 'Ice'],
  ])
  const stored = [
    { id: 9, conditionText: `"Wet" it's` },
    { id: 2, conditionText: 'Ice' },
  ]
  expect(await choices.GetTabletSiteConditions()).toEqual(stored)
  // Refuses the new rows, so the old ones can only still be there if their deletion is undone
  // together with the failed insert.
  await rows(`create trigger refuse before insert on cache_siteconditions begin select raise(abort, 'no'); end`)
  await expect(choices.CacheSiteConditions(list)).rejects.toThrow('Batch transaction query failed')
  expect(await choices.GetTabletSiteConditions()).toEqual(stored)
  // An empty list is valid here and clears the table, whereas a dated list without records leaves
  // its rows alone.
  await choices.CacheSiteConditions([])
  expect(await choices.GetTabletSiteConditions()).toEqual([])
  // Of two records with the same id the later one is kept, and the log notes that there were two.
  await choices.CacheFollowUpWorkOptions([
    { KorvelFollowUpWorkOptionId: 1, Name: 'A' },
    { KorvelFollowUpWorkOptionId: 1, Name: `"B"` },
  ])
  expect(await log()).toContainEqual(['CacheFollowUpWorkOptions', 'The server listed records twice', 0])
  // One unreadable record rejects the whole list, so option 1 still has the name from the call
  // before.
  await expect(choices.CacheFollowUpWorkOptions([{ Name: 'No id' } as never])).rejects.toThrow()
  expect(await choices.GetTabletFollowUpWorkOptionById(1)).toBe('"B"')
})

test('the rules of a vehicle type are numbers, whichever way the server writes them', async () => {
  const { CacheDataPull_VehicleTypes } = await import('@/server/pulls')
  // Size comes as the text '1' and is stored as the number 1. The 0 must stay a 0, while Brand,
  // which the answer lacks, becomes null.
  await answers('/KorvelAPI/GetAllRelevantVehicleTypes', [
    { VehicleTypeId: 3, VehicleTypeName: 'Tractor', SerialNumber: 0, TorqueTagNumber: 2, Size: '1' },
  ])
  await StoreVehicleTypes(await CacheDataPull_VehicleTypes())
  expect(await rows('select SerialNumber, TorqueTagNumber, Size, Brand from cache_vehicletypes')).toEqual([
    [0, 2, 1, null],
  ])
})

test("the server's sample lists all have a place", async () => {
  // No answers are set in this test, so the pulls get the sample lists of the test back office,
  // and each is passed on to the function that stores it.
  const pulls = await import('@/server/pulls')
  await CacheRiskAssessmentQuestions(await pulls.GetRiskAssessmentQuestions())
  await choices.UpdateCache_RejectionReasons(await pulls.GetKorvelRejectionReasons())
  await choices.UpdateCache_ExtensionTypes(await pulls.GetExtensionTypes())
  await choices.CacheRepairTypes(await pulls.GetRepairTypes())
  await UpdateCache_OtcTyreLinks(await pulls.GetOtcTyreLinks(0))
  await UpdatePolicyDetails(await pulls.CacheDataPull_CreatedPolicyDetails(0, 0))
  await UpdatePolicyFleetLinks(await pulls.CacheDataPull_PolicyFleetLinks(0))
  await DeletePolicies([1, 2])
  // An empty list of deletions has to be accepted as well.
  await DeletePolicyFleetLinks([])
  const counts =
    await rows(`select (select count(*) from cache_riskassessmentquestions), (select count(*) from cache_rejectionreasons),
    (select count(*) from cache_extensions), (select count(*) from cache_repairtypes), (select count(*) from cache_otclinks),
    (select count(*) from cache_policydetails), (select count(*) from cache_policyfleetlinks)`)
  // The counts are taken after the deletions. Together with the empty log they show that no record
  // was left out without notice.
  expect(counts).toEqual([[6, 3, 3, 3, 12_320, 58, 100]])
  expect(await log()).toEqual([])
})
