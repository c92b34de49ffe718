/*
 * Checks how stock requests and depots are fetched from the back office, stored, cleared and
 * closed. Answers are set up per path before the call; afterwards the tests look at the tables, at
 * the calls that were made or at the notes for the log. A refresh asks for the depots of each job
 * first and then for the requests of each depot found. Much of the rest concerns failed calls:
 * what could not be asked about must not be lost.
 */
import { beforeEach, expect, test } from 'vitest'
import { answers, asked, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { liveStock } from '~test/fitter'
import { device } from '@/device/stores'
import {
  ClearDeletedRequests,
  CompleteRequestByJobId,
  GetNoncompleteTabletRequests,
  GetStockLocations,
  GetTabletRequestsByDepotId,
  ProcessLiveStockRequests,
  UpdateTabletRequest_ItemPicked,
} from './requests'

const depots = '/LiveStockAPI/GetInvoiceRequestDepots'
const requests = '/LiveStockAPI/GetRequestsByVehicle'
const depot = (Id: number, BranchName = `Depot ${Id}`) => ({ Id, BranchName })
/**
 * `VantroID` carries the number of the job, which is stored as the text `jobId`.
 */
const request = (RequestId: number, VantroID: number, Origin: string | null = 'R1') => ({
  RequestId,
  VantroID,
  Origin,
  StockCode: 'T1',
  StockLongDescription: null,
  StockId: 5,
  Quantity: 2,
})

beforeEach(() => {
  useBackOffice()
  device.set('currentWmsVehicleId', '301')
})

/**
 * Shortens a call to its last path segment and the job it asks about, or the depot where it names
 * no job.
 */
const calls = async () =>
  (await asked()).map(({ path, query }) => [path.split('/').at(-1), query.jobId ?? query.depotId].join(' '))

test('each job and each depot is asked once; a request belongs to the job that it names', async () => {
  await rows(`insert into cache_requeststock (requestId, jobId, hasStockBeenPicked) values (1, '7', 'true')`)
  await answers(depots, [depot(12), depot(14)], [depot(12)])
  // Request 2 names job 9, which is not among the jobs asked about, and is still stored under 9.
  // Request 3 differs from request 1 only in its number and `Origin`, and no row is kept for it.
  await answers(requests, [request(1, 7), request(2, 9), request(3, 7, '')], [])
  await ProcessLiveStockRequests(['7', '8'], liveStock)
  // Depot 12 is returned for both jobs but asked once, which makes four calls and not five.
  expect(await calls()).toEqual([
    'GetInvoiceRequestDepots 7',
    'GetInvoiceRequestDepots 8',
    'GetRequestsByVehicle 12',
    'GetRequestsByVehicle 14',
  ])
  // The second run must not double anything: two requests and three pairs of job and depot remain.
  // Request 1, seeded as picked, reads 'false' afterwards, and a missing description is stored as
  // the text 'null'.
  await ProcessLiveStockRequests(['7', '8'], liveStock)
  expect(
    await rows('select requestId, jobId, depotName, stockLongDescription, hasStockBeenPicked from cache_requeststock'),
  ).toEqual([
    [1, '7', 'Depot 12', 'null', 'false'],
    [2, '9', 'Depot 12', 'null', 'false'],
  ])
  expect(await rows('select jobId, depotId from cache_jobstockdepots')).toEqual([
    ['7', 12],
    ['7', 14],
    ['8', 12],
  ])
})

test('what can not be asked about keeps what is known of it', async () => {
  // The same depot is stored twice for job 7, to show further down that the list for the fitter
  // names it once.
  await rows(
    `insert into cache_jobstockdepots (jobId, depotId, depotName) values ('7', 12, 'Depot 12'), ('7', 12, 'Depot 12')`,
  )
  await control('answers', { path: requests, status: 500, times: 1 })
  await control('answers', { path: depots, status: 500, times: 1 })
  await answers(requests, [request(1, 8)])
  await control('answers', { path: depots, body: [depot(14)], times: 1 })
  await control('answers', { path: depots, status: 500, times: 1 })
  await control('answers', { path: requests, status: 500, times: 1 })
  await ProcessLiveStockRequests(['7', '8'], liveStock)
  // Depot 14 comes from the one depot answer that succeeds, and its request is stored in spite of
  // the failures around it.
  expect(await rows('select requestId, depotId from cache_requeststock')).toEqual([[1, 14]])
  // The depots known for job 7 survive the failed call. Their ids come out as text, '12' and not
  // 12.
  expect(await GetStockLocations('7', true)).toEqual([{ depotId: '12', depotName: 'Depot 12' }])
})

test('without live stock nobody is asked; before the acceptance the server is, and nothing is kept', async () => {
  // `CompanyHasLiveStock` alone is not enough to have the server asked.
  await ProcessLiveStockRequests(['7'], { CompanyHasLiveStock: true })
  expect(await asked()).toEqual([])
  await answers('/LiveStockAPI/GetInvoiceDepots', [depot(3)])
  expect(await GetStockLocations('7', false)).toEqual([{ depotId: '3', depotName: 'Depot 3' }])
  for (const path of ['/LiveStockAPI/GetInvoiceDepots', '/TabletAPI/SignalHeartbeat']) {
    await control('answers', { path, status: 500 })
    // A failure has to reach the caller, or it would look the same as a job without depots.
    await expect(GetStockLocations('7', false)).rejects.toThrow()
  }
  expect(await rows('select id from cache_jobstockdepots')).toEqual([])
})

test('what is listed for no job any more is forgotten, but not where one could not be asked', async () => {
  // Clearing depends on a refresh that gave a list. With an incomplete one, requests of a depot
  // that didn't answer would be deleted as if they were gone.
  const refresh = async () => {
    const listed = await ProcessLiveStockRequests(['7', '8'], liveStock)
    if (listed) await ClearDeletedRequests(listed)
    return (await rows('select requestId from cache_requeststock order by 1')).flat()
  }
  await rows(`insert into cache_requeststock (requestId, jobId) values (1, '7'), (2, '8'), (3, '7')`)
  await answers(depots, [depot(12)], [depot(14)])
  await answers(requests, [request(1, 7)])
  await control('answers', { path: requests, status: 500, times: 1 })
  // Request 3 is listed by no depot, but one depot failed to answer and could have held it, so it
  // stays. In the second run both answer, and it goes.
  expect(await refresh()).toEqual([1, 2, 3])
  await answers(depots, [depot(12)], [depot(14)])
  await answers(requests, [request(1, 7)], [request(2, 8)])
  expect(await refresh()).toEqual([1, 2])
  // One entry proves that the first run deleted nothing. The double quotes are stored as %22.
  expect(await rows(`select details from log where description = 'Deleting Requests'`)).toEqual([
    ['%22requestsToDelete: [3]%22'],
  ])
})

test('the log has what was known and asked, job by job', async () => {
  await rows(`insert into cache_requeststock (requestId, jobId) values (3, '7')`)
  await answers(depots, [], [depot(12), depot(14)])
  await answers(requests, [])
  const notes: string[][] = []
  await ProcessLiveStockRequests(['7', '8'], liveStock, {
    note: (...note) => notes.push([...note]),
    depots: () => ['', ''],
    requests: ['', ''],
  })
  const returned = JSON.stringify([depot(12), depot(14)])
  // Request 3 was stored before the call, so it shows as already known in the notes of both jobs.
  // Each depot of job 8 has its own note, with index 0 or 1 and the whole list.
  expect(notes.slice(0, 4)).toEqual([
    ['Depots not found for accepted job 7', 'currentIndex: 0, acceptedJobs: ["7","8"]', 'tabletRequestIds: [3]'],
    [
      'Depots found for accepted job 8',
      `Depots returned: ${returned}`,
      'currentIndex: 1, acceptedJobs: ["7","8"]',
      'tabletRequestIds: [3]',
    ],
    ['Inserting job depots', `index: 0, depots: ${returned}`, 'jobId: 8'],
    ['Inserting job depots', `index: 1, depots: ${returned}`, 'jobId: 8'],
  ])
})

test('a request is open until its stock is picked or its job is done', async () => {
  // Gives two lists side by side: the open requests of all depots, then those of depot 12.
  const open = async () =>
    [await GetNoncompleteTabletRequests(), await GetTabletRequestsByDepotId(12)].map(list =>
      list.map(({ requestId }) => requestId),
    )
  await rows(
    `insert into cache_requeststock (requestId, jobId, depotId) values (1, '7', 12), (2, '8', 12), (3, '8', 14)`,
  )
  expect(await open()).toEqual([
    [1, 2, 3],
    [1, 2],
  ])
  await CompleteRequestByJobId('8')
  // The lists follow different rules. Completing job 8 takes requests 2 and 3 from the first,
  // while the depot's list still shows 2.
  expect(await open()).toEqual([[1], [1, 2]])
  await UpdateTabletRequest_ItemPicked(1)
  // A picked request leaves both lists.
  expect(await open()).toEqual([[], [2]])
})
