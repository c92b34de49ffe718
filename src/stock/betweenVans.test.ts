/*
 * Plays random days on which three vans fit, take off and pass on one tyre, and checks that the
 * warehouse ends up with it in the right place. Each van has a database of its own, which is
 * swapped in for its turn, so uploads can lag behind the work and arrive in a different order. The
 * test tracks by itself who has the tyre and whether it is fitted, and compares that with the
 * warehouse's answer.
 */
import { expect, test } from 'vitest'
import { useBackOffice } from '~test/backOffice'
import { keep, rows, useCreated, useMemory } from '~test/database'
import { liveStock, setCompany } from '~test/fitter'
import { Chance } from '../../backoffice/sample/chance.ts'
import { prompts } from '@/device/prompts'
import { GetAllItemsByContainerAndDepot, LiveStockLogin } from '@/server/stock'
import { ProcessUploadQueue } from '@/upload/pass'
import { forgetSignOfLife } from '@/upload/reach'
import { ProcessJobStockCancellation } from './returns'
import { InsertLiveStockTransaction } from './transactions'
import { receiveItems, sendItems, stockGoods, type StockCode } from './transfers'
import { UpdateVehicleStockJobIdAndPosition } from './vanStock'

/** Each with a job of its own. */
const vans = [
  { registration: 'VN12ABC', container: 'VAN301', jobId: '50007' },
  { registration: 'BR71KLE', container: 'VAN302', jobId: '50013' },
  { registration: 'LK20RUN', container: 'VAN304', jobId: '50019' },
] as const
type Van = (typeof vans)[number]

const itemId = 10002
const tyre: StockCode = { iId: itemId, sId: 1, uId: 710002, sT: 'T', sC: 'T1', sD: 'Tyre', bC: 'S10002', dId: '12' }

let databases: Map<Van, Uint8Array>
/**
 * Acts as one van: opens its database, logs in with its registration, and keeps the changed
 * database for its next turn. Turns must not overlap, since they share the one open database. If
 * the work throws, its changes are not kept.
 */
async function on<Answer>(van: Van, work: (van: Van) => Promise<Answer>): Promise<Answer> {
  useMemory(databases.get(van))
  await LiveStockLogin(van.registration)
  const answer = await work(van)
  databases.set(van, keep())
  return answer
}

async function fit({ jobId }: Van) {
  const [[id]] = (await rows('select id from cache_vehiclestock')) as [[number]]
  await UpdateVehicleStockJobIdAndPosition(jobId, id, 'A1')
  await InsertLiveStockTransaction({
    type: 'MoveItem_Job',
    itemId,
    uniqueId: tyre.uId,
    jobId,
    vehicleStockId: id,
    wheelPosition: 'A1',
  })
}
const takeOff = ({ jobId }: Van) => ProcessJobStockCancellation({ itemId }, jobId)
async function handOver(from: Van, to: Van) {
  await on(from, () => sendItems(stockGoods, [tyre], { depotId: '12', destination: to.container }))
  await on(to, () => receiveItems(stockGoods, [tyre]))
}

/** At most so many movements. */
const upload = (van: Van, most = Infinity) =>
  on(van, async () => {
    forgetSignOfLife()
    let sent = 0
    // The callback agrees to the first so many: with a limit of 2 it answers true, true, false.
    await ProcessUploadQueue(async () => sent++ < most)
  })

/** Where the warehouse has the tyre. */
async function place() {
  for (const { container } of vans) {
    const item = (await GetAllItemsByContainerAndDepot(container, 12)).find(({ ItemId }) => ItemId === itemId)
    // Holds the container and the job, or 0 without one: "VAN302 50013" when the second van has
    // fitted the tyre, "VAN302 0" when it is loose.
    if (item) return `${container} ${item.VantroID}`
  }
}

async function newDay() {
  useBackOffice()
  setCompany(liveStock)
  useCreated()
  for (const { jobId } of vans) await rows('insert into jobs (id) values (?)', jobId)
  // All vans start from the same bytes, with every job and no tyre. Only then does the first van
  // get the tyre.
  databases = new Map(vans.map(van => [van, keep()]))
  await on(vans[0], () => rows('insert into cache_vehiclestock (itemId, uniqueId) values (?, ?)', itemId, tyre.uId))
}

test('whatever three vans do with a tyre, and whoever uploads when, the warehouse has it in the end where it is', async () => {
  for (let seed = 1; seed <= 30; seed++) {
    await newDay()
    const chance = new Chance(seed)
    let van: Van = vans[0]
    let isFitted = false
    for (let step = 0; step < 10; step++) {
      if (chance.in(0.3)) {
        await upload(chance.of(vans), 1 + chance.below(3))
      } else if (isFitted || chance.in(0.3)) {
        // A fitted tyre has to come off before it can change vans, so while it is fitted the day
        // offers only this step or an upload.
        await on(van, isFitted ? takeOff : fit)
        isFitted = !isFitted
      } else {
        const to = chance.of(vans.filter(other => other !== van))
        await handOver(van, to)
        van = to
      }
    }
    const last = chance.of(vans)
    // Every van uploads the rest, a random one last. If that is the van that gave the tyre away,
    // the warehouse can hear of the receipt before the sending.
    for (const sender of [...vans.filter(other => other !== last), last]) await upload(sender)
    // The seed is part of the comparison so that a failure names the day to replay. The empty list
    // demands that no prompt is left.
    expect([seed, await place(), prompts]).toEqual([seed, `${van.container} ${isFitted ? van.jobId : 0}`, []])
  }
})
