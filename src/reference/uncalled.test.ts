/*
 * Checks the lookups and the policy writers against the test database: raw SQL fills the tables
 * that the lookups read, and reads back what the policy writers left behind.
 */
import { expect, test } from 'vitest'
import { rows } from '~test/database'
import * as reference from './uncalled'

test('single rows of the lists', async () => {
  await rows(`insert into cache_tyresizedata (id, size) values (1, '295/80 R22.5')`)
  // Question 3 is a grandchild of question 1, so the children of 1 must be question 2 alone.
  await rows(
    `insert into cache_riskassessmentquestions (questionId, parentQuestionId) values (1, null), (2, 1), (3, 2)`,
  )
  await rows(`insert into cache_statusupdatereasons (reasonId, statusTypeId) values (4, 24), (5, 25)`)
  // The id goes in as text and comes back as the number in the row.
  expect(await reference.GetSizeBySizeId('1')).toEqual({ id: 1, size: '295/80 R22.5' })
  expect(await reference.GetRiskAssessmentChildQuestionsByParentId(1)).toMatchObject([{ questionId: 2 }])
  expect(await reference.GetStatusUpdateReasons_ArrivedAtSite()).toMatchObject([{ reasonId: 4 }])
  expect(await reference.GetStatusUpdateReasons_EstCompletion()).toMatchObject([{ reasonId: 5 }])
})

test('policies are stored, and go when the server has withdrawn them', async () => {
  const policy = { FleetId: 7, PolicyContent: '', LastModifiedDate: null, StartDate: null, EndDate: null, CompanyId: 3 }
  await reference.InitialCachePolicyDetails([
    { ...policy, PolicyId: 1, PolicyName: `Driver's` },
    { ...policy, PolicyId: 2, PolicyName: 'Tread' },
  ])
  await reference.DeleteRemovedPolicyDetails([{ PolicyId: 2 }])
  // The raw query shows the stored form, in which the apostrophe is %27. Policy 2 was named as
  // withdrawn, so only policy 1 is left.
  expect(await rows('select PolicyId, PolicyName from cache_policydetails')).toEqual([[1, 'Driver%27s']])
})
