/*
 * Checks the lookups on reference data against a database that each test fills with raw rows, and
 * against a simulated back office for what has to be fetched. The rows hold texts percent-encoded
 * and flags as the words 'true' and 'false', so the expected values show what the readers decode.
 * Much of what is pinned here is the answer for an unknown, empty or null id, which differs from
 * lookup to lookup: an empty text, 'Unknown', -1, null or an empty list. Callers depend on these
 * differences.
 */
import { beforeEach, describe, expect, test } from 'vitest'
import { answers, asked, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { CreateIndex_FleetName } from '@/database/indexes'
import { GetNumberOfItems_ForTableName } from '@/database/rowCounts'
import { DeleteAllFromCacheTable_ForTableName } from '@/database/rows'
import { UpdateTabletSetting } from '@/database/settings'
import { CheckSizeExistsForBrand, GetPatternByPatternId, GetTyreBrandName_ForBrandId } from './catalogue'
import { GetRejectionReasonAllowCommentsFlagById, GetTabletRejectionReasons, GetWorkPriorityById } from './choices'
import { GetRemovalReasonDescription_ForReasonId, GetTyreRemovalReasonId_ForDescription } from './descriptions'
import { GetJobTypeDisplayName_All } from './jobTypes'
import * as fleets from './fleets'
import { GetCompanyPolicies_ByFleetCompanyId, GetTabletPolicyDetails_ByFleetId } from './policies'
import * as products from './products'
import * as risk from './riskAssessment'
import {
  GetJobTypeDisplayName_ForJobTypeId,
  GetWorkItemTypeClassification_ForWorkItemTypeID,
  GetWorkItemTypeDescription_ForWorkItemTypeID,
} from './uncalled'
import { SortVehicleQuestionsDescending } from './vehicleCheck'
import { GetFullVehicleTypeSettings, GetStatusUpdateReasons_Eta } from './vehicleTypes'

beforeEach(() => useBackOffice())

// An id may come as number or text. An id that isn't stored gives the number -1, whereas 0, an
// empty text and null give an empty name.
test.each([
  ['1', 'O\'Dell "HD"'],
  [1, 'O\'Dell "HD"'],
  [9, -1],
  [0, ''],
  ['', ''],
  [null, ''],
])('the name of brand %j', async (id, name) => {
  await rows(`insert into cache_tyrebranddata values (1, 'O%27Dell %22HD%22')`)
  expect(await GetTyreBrandName_ForBrandId(id)).toBe(name)
})

// Dropping the tables makes the reads themselves fail, which must stay distinct from finding no
// row: for a brand that would be -1, for the questions false.
test('a failed read rejects, and is never an answer', async () => {
  await rows('drop table cache_tyrebranddata')
  await rows('drop table cache_riskassessmentquestions')
  await expect(GetTyreBrandName_ForBrandId(1)).rejects.toThrow('Failed to read name of brand 1')
  await expect(risk.RiskAssessmentQuestionsExist(1)).rejects.toThrow()
  // The rows of the log follow the order of the two awaited calls, each under its own location and
  // error code.
  expect(await rows('select location, errorcode from log')).toEqual([
    ['GetTyreBrandName_ForBrandId', 203],
    ['RiskAssessmentQuestionsExist', 201],
  ])
})

describe('tyre products', () => {
  // Matches products 1, 2, 3 and 5 below, which share brand 1, pattern 3 and size 2. Product 4
  // differs only in its pattern, 4. Products 1 and 5 are alike but for the second flag, which
  // tells whether a product is obsolete.
  const tyre = { brandId: '1', sizeId: 2, patternId: 3 }
  beforeEach(() =>
    rows(`insert into cache_otclinks values
    (1, 1, 3, 2, '150', 'L', 'true', 'true', ''), (2, 1, 3, 2, '152', 'M', 'false', 'false', ''), (3, 1, 3, 2, '', '', 'false', 'true', ''),
    (4, 1, 4, 2, '150', 'L', 'true', 'false', ''), (5, 1, 3, 2, '150', 'L', 'true', 'false', '')`),
  )

  // Null leaves a field open, but -1 does so only for the load index: as a pattern it finds
  // nothing. With load index -1 the speed ratings of products 1, 2, 3 and 5 come back as '', 'L'
  // and 'M', with the double 'L' merged. 'NONE' and -2 find just product 3, whose load index is
  // stored empty.
  test.each([
    ['GetLoadIndexes', {}, ['', '150', '152']],
    ['GetLoadIndexes', { patternId: -1 }, []],
    ['GetLoadIndexes', { sizeId: null, brandId: null }, ['', '150', '152']],
    ['GetSpeedRatings', { loadIndex: '150' }, ['L']],
    ['GetSpeedRatings', { loadIndex: -1 }, ['', 'L', 'M']],
    ['GetSpeedRatings', { loadIndex: 'NONE' }, ['']],
    ['GetSpeedRatings', { loadIndex: -2 }, ['']],
    ['GetNewOrRemould', { loadIndex: '150', speedRating: 'L' }, ['true']],
    ['GetNewOrRemould', { patternId: 0, loadIndex: -2, speedRating: 'NONE' }, ['false']],
    ['GetNewOrRemould', { sizeId: null, patternId: null, loadIndex: null }, ['false', 'true']],
  ] as const)('%s of %j', async (name, chosen, values) => {
    // Sorted because the test doesn't fix the order in which the values come. The empty text sorts
    // first.
    expect((await products[name]({ ...tyre, ...chosen })).sort()).toEqual(values)
  })

  test('obsolete only when all are, and the product of a full choice', async () => {
    const full = { ...tyre, loadIndex: '150', speedRating: 'L' }
    // Products 1 and 5 both fit, and 5 isn't obsolete, so the answer is false. The next choice
    // fits product 3 alone, which is obsolete. With load index -1 it is again 1 and 5 that decide.
    expect(await products.IsProductObsolete(full, true)).toBe(false)
    expect(await products.IsProductObsolete({ ...tyre, loadIndex: '', speedRating: '' }, 'false')).toBe(true)
    expect(await products.IsProductObsolete({ ...full, loadIndex: -1 }, true)).toBe(false)
    // The last argument asks for a product that isn't obsolete, which rules out product 1 and
    // leaves 5. No product with load index '150' has 'false' as its first flag, hence the null
    // after it.
    expect(await products.GetOtcProductByFields(full, true, false)).toMatchObject({ id: 5 })
    expect(await products.GetOtcProductByFields(full, false, false)).toBeNull()
    expect([await products.GetOtcProductByOtcRef(0), (await products.GetOtcProductByOtcRef('2'))?.loadIndex]).toEqual([
      null,
      '152',
    ])
    expect([
      await CheckSizeExistsForBrand(1, '2'),
      await CheckSizeExistsForBrand(1, ''),
      await GetPatternByPatternId(null),
    ]).toEqual([true, false, null])
  })
})

describe('fleets', () => {
  beforeEach(() =>
    rows(`insert into cache_fleetdata (id, name, fullname, companyid, isOnStop, allowFollowupWork) values
    (7, 'H', 'H%27s [1]', 3, 'true', null), (9, 'K', 'K', 8, 'false', 'false'), (10, 'L', 'L', 3, 'false', 'true')`),
  )

  // Fleet 7 is held by a job with status 9. A job with status 12, or with none, doesn't hold its
  // fleet, so 9 and 10 go, even though one job stores its fleet id and status as texts. Once the
  // job of fleet 7 has status 12 too, the result turns to false.
  test('a withdrawn fleet stays while a job uses it', async () => {
    await rows(`insert into jobs (id, fleetid, status) values ('a', 7, 9), ('b', '9', '12'), ('c', 10, null)`)
    expect(await fleets.DeleteDeactivatedFleets([7, 9, 10])).toBe(true)
    expect(await rows('select id from cache_fleetdata')).toEqual([[7]])
    await rows(`update jobs set status = 12`)
    expect(await fleets.DeleteDeactivatedFleets([7])).toBe(false)
  })

  // A fleet id that isn't stored gives an empty name, while no id at all gives 'Unknown'.
  test('names and flags, known and unknown', async () => {
    expect(await Promise.all([7, 8, null].map(id => fleets.GetFleetName_ForFleetId(id)))).toEqual([
      "H's [1]",
      '',
      'Unknown',
    ])
    expect(
      await fleets.GetFleetName_ForFleetId_Recursively([{ fleetid: 7 }, { fleetid: null }, { fleetid: 8 }]),
    ).toEqual([
      { fleetid: 7, fullfleetname: "H's [1]", KorvelFleetName: 'H' },
      { fleetid: null, fullfleetname: 'Unknown' },
      { fleetid: 8, fullfleetname: '', KorvelFleetName: '' },
    ])
    // The two flags fall back in opposite ways. The unknown fleet 8 isn't on stop, yet allows
    // follow-up work, and so does fleet 7, whose flag is null. Only the stored 'false' of fleet 9
    // refuses it.
    expect(await Promise.all([7, 9, 8].map(id => fleets.IsFleetOnStop(id)))).toEqual([true, false, false])
    expect(await Promise.all([7, 9, 10, 8].map(id => fleets.AllowFollowUpWorkForFleet(id)))).toEqual([
      true,
      false,
      true,
      true,
    ])
    // Fleet 9 belongs to company 8, which isn't stored, and the company table is still empty, so
    // both answers are null and not an empty list.
    expect([await fleets.GetCompanyByFleetId(9), await fleets.GetAllCompanyDetails()]).toEqual([null, null])
    await rows(`insert into cache_companydata values (3, 'C')`)
    expect(await fleets.GetCompanyByFleetId(7)).toEqual({ id: 3, name: 'C' })
  })

  // The two calls for 103 start together, before either can have stored the fleet. Neither null
  // nor the stored fleet 7 needs a download, and the later call passes the same id as text.
  test('a missing fleet is fetched once, no fleet never', async () => {
    await Promise.all([
      fleets.CheckIfFleetExists(103),
      fleets.CheckIfFleetExists(103),
      fleets.CheckIfFleetExists(null),
      fleets.CheckIfFleetExists(7),
    ])
    await fleets.CheckIfFleetExists('103')
    expect((await asked()).every(({ path }) => path === '/KorvelFleetAPI/LoadFleetDetails')).toBe(true)
    // The name is kept as the server encodes it, with %27 for the apostrophe; decoding is left to
    // the readers.
    expect(await rows('select name, allowFollowupWork from cache_fleetdata where id = 103')).toEqual([
      [expect.stringContaining('%27s'), 'true'],
    ])
    // An empty answer from the server rejects with an error marked as shown, instead of passing
    // for a fleet that exists.
    await answers('/KorvelFleetAPI/LoadFleetDetails', null)
    await expect(fleets.CheckIfFleetExists(555)).rejects.toMatchObject({ shown: true })
  })
})

// Policy 4 names fleet 7 in its own row but has no link, so it isn't found. Link 2 points to
// policy 99, which isn't stored, and drops out as well. For company 3 only policy 2 counts, since
// policies 1 and 4 are bound to a fleet.
test('policies reach a fleet by links, a company by fleet 0', async () => {
  await rows(
    `insert into cache_policydetails (PolicyId, FleetId, PolicyName, CompanyId) values (1, 7, 'A', 3), (2, 0, 'B', 3), (3, 0, 'C', 4), (4, 7, 'D', 3)`,
  )
  await rows(`insert into cache_policyfleetlinks values (1, 1, 7), (2, 99, 7)`)
  expect(await GetTabletPolicyDetails_ByFleetId('7')).toMatchObject([{ PolicyId: 1 }])
  expect(await GetTabletPolicyDetails_ByFleetId(8)).toBeNull()
  expect(await GetCompanyPolicies_ByFleetCompanyId(3)).toMatchObject([{ PolicyId: 2 }])
  expect(await GetCompanyPolicies_ByFleetCompanyId(5)).toEqual([])
})

test('the risk assessment: questions with their children, answers once', async () => {
  await rows(
    `insert into cache_riskassessmentquestions values (1, null, 'A', 1, 'true', 'true', 'true'), (2, 1, 'B', 1, 'true', 'true', 'true'), (3, null, 'H', 2, 'true', 'true', 'true')`,
  )
  // The link of question 1 to job type 1 is there twice, yet the question must come back once.
  // Question 2 has no link and is reached only through its parent.
  await rows(`insert into cache_riskassessmentquestionjobtypes (questionId, jobType) values (1, 1), (1, 1), (3, 2)`)
  expect(await Promise.all([1, 2, 3].map(type => risk.RiskAssessmentQuestionsExist(type)))).toEqual([true, true, false])
  const parents = await risk.GetParentRiskAssessmentQuestionsByTypeAndJobType(1, 1)
  expect(await risk.PopulateRiskAssessmentChildQuestions(parents)).toMatchObject([
    { questionId: 1, childQuestions: [{ questionId: 2 }] },
  ])
  expect(
    await risk.PopulateRiskAssessmentChildQuestions(await risk.GetParentRiskAssessmentQuestionsByTypeAndJobType(1, 2)),
  ).toEqual([])

  const hazard = {
    questionId: 3,
    questionType: 2,
    questionIsParent: true,
    jobId: '9',
    riskReductionAction: `Driver's cones`,
    isRiskReduced: true,
  } as const
  // The first answer leaves out its choice, which is stored as null and not as 'false'. The
  // apostrophe in the second must survive the way in and out.
  await risk.InsertAnswers([{ questionId: 1, questionType: 1, questionIsParent: true, jobId: '9' }, hazard])
  const stored = await risk.GetAnswersByJobId('9')
  expect(stored).toMatchObject([
    { isYesSelected: null },
    { riskReductionAction: `Driver's cones`, isRiskReduced: 'true' },
  ])
  // Passing the id of a stored answer replaces that answer. There are still two afterwards, and
  // the flag has gone from 'true' to 'false'.
  await risk.InsertAnswers([{ ...hazard, answerId: stored[1]!.answerId, isRiskReduced: false }])
  expect((await risk.GetAnswersByJobId('9')).map(({ isRiskReduced }) => isRiskReduced)).toEqual([null, 'false'])
  await risk.DeleteRiskAssessmentAnswersByJobId('9')
  expect(await risk.GetAnswersByJobId('9')).toEqual([])
})

// For types 6 and 8 the German text is 'null' and '', and both count as having no name, so the
// server's description is shown.
test("job types by id, with the server's name where the language has none", async () => {
  await rows(`insert into cache_jobtypes (id, description, description_de, description_fr) values
    (0, 'Unknown', 'Unbekannt', 'Inconnu'), (1, 'Breakdown', 'Panne', 'D%27urgence'), (6, 'Vehicle Off Road', 'null', 'null'), (8, 'Other', '', '')`)
  await UpdateTabletSetting('language', 'german')
  expect([...(await GetJobTypeDisplayName_All())]).toEqual([
    [0, 'Unbekannt'],
    [1, 'Panne'],
    [6, 'Vehicle Off Road'],
    [8, 'Other'],
  ])
  // A type that isn't stored, and no type at all, give the English 'Unknown' even while the
  // language is German.
  expect(await Promise.all([8, 7, null].map(id => GetJobTypeDisplayName_ForJobTypeId(id)))).toEqual([
    'Other',
    'Unknown',
    'Unknown',
  ])
  await UpdateTabletSetting('language', 'french')
  expect(await GetJobTypeDisplayName_ForJobTypeId('1')).toBe("D'urgence")
})

test('work item types and removal reasons', async () => {
  await rows(`insert into cache_workitemtypes values (1, 'Tyre Fit', 1)`)
  await rows(`insert into cache_tyreremovalreasons (id, description) values (3, 'Défaut d%27usure'), (4, 'Cut')`)
  expect([
    await GetWorkItemTypeDescription_ForWorkItemTypeID(1),
    await GetWorkItemTypeDescription_ForWorkItemTypeID(2),
  ]).toEqual(['Tyre Fit', 'Not Found'])
  expect([
    await GetWorkItemTypeClassification_ForWorkItemTypeID('1'),
    await GetWorkItemTypeClassification_ForWorkItemTypeID(2),
  ]).toEqual([1, -1])
  expect([
    await GetRemovalReasonDescription_ForReasonId(4),
    await GetRemovalReasonDescription_ForReasonId(null),
  ]).toEqual(['Cut', ''])
  // The text is found whether it comes plain or encoded, but upper and lower case must agree:
  // 'cut' doesn't find 'Cut'.
  expect(
    await Promise.all(
      ["Défaut d'usure", 'Défaut d%27usure', 'cut', null].map(text => GetTyreRemovalReasonId_ForDescription(text)),
    ),
  ).toEqual([3, 3, null, null])
})

// The reasons come as 2 and then 1, so callers can't count on ascending ids. The suffix chooses
// the column to read, while the field is still called description.
test('short lists', async () => {
  await rows(
    `insert into cache_rejectionreasons (rejectionid, description, description_fr, allowscomment) values (2, 'B', 'Bé', 'true'), (1, 'A', 'Á', 'false')`,
  )
  expect(await GetTabletRejectionReasons()).toEqual([
    { reasonId: 2, description: 'B' },
    { reasonId: 1, description: 'A' },
  ])
  expect(await GetTabletRejectionReasons('_fr')).toMatchObject([{ description: 'Bé' }, { description: 'Á' }])
  expect([await GetRejectionReasonAllowCommentsFlagById(2), await GetRejectionReasonAllowCommentsFlagById(3)]).toEqual([
    true,
    null,
  ])
  expect(await GetWorkPriorityById(null)).toBeNull()
  expect(await GetStatusUpdateReasons_Eta()).toBeNull()
  await rows(`insert into cache_vehicletypes (vehicleTypeId, Brand) values (2, 1)`)
  // The second argument has to be true for settings to be given. With false the answer is null
  // even for type 2, which is stored.
  expect(await GetFullVehicleTypeSettings({ vehicleTypeId: '2' }, true)).toMatchObject({ Brand: 1 })
  expect([
    await GetFullVehicleTypeSettings({ vehicleTypeId: 2 }, false),
    await GetFullVehicleTypeSettings({ vehicleTypeId: 5 }, true),
  ]).toEqual([null, null])
  const questions = [3, 1, 2].map(questionOrder => ({ questionOrder }))
  expect(SortVehicleQuestionsDescending(questions).map(({ questionOrder }) => questionOrder)).toEqual([3, 2, 1])
})

// Creating the index a second time must not fail. Clearing with false leaves both rows in place,
// and with true removes them.
test('counting, clearing and indexes', async () => {
  await rows(`insert into cache_fleetdata (id) values (1), (2)`)
  await CreateIndex_FleetName()
  await CreateIndex_FleetName()
  await DeleteAllFromCacheTable_ForTableName(false, 'cache_fleetdata')
  expect(await GetNumberOfItems_ForTableName('cache_fleetdata')).toBe(2)
  await DeleteAllFromCacheTable_ForTableName(true, 'cache_fleetdata')
  expect(await GetNumberOfItems_ForTableName('cache_fleetdata')).toBe(0)
})
