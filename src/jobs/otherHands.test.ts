/*
 * Plays one job through with a fitter at the device and other people at the same job elsewhere,
 * and compares what the server, the device's database and the prompts hold in the end. A typical
 * run resumes the job, enters work, pauses or completes it, lets others change the server's job,
 * uploads, and then reads both sides. The expected lists build on the job's first state: wheel A1
 * with 9, A2 without a reading and B1 with 7. The order of steps is what distinguishes many cases,
 * above all whether the server got an upload, whether its answer arrived, and whether the device
 * could ask before the fitter went on.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { answers, asked, control, hold, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { setVehicle } from '~test/fitter'
import { add, close, elsewhere, fit, jobId, remove, resume } from '~test/sharedJob'
import { upload, uploadWithoutAnswer } from '~test/upload'
import { prompts } from '@/device/prompts'
import { PopulateJobsTable } from '@/screens/jobsonhold/list'
import { resumeJob } from '@/screens/jobsonhold/resume'
import { openReport, SaveDetails } from '@/screens/tyrereport/report'
import { LoadJobDetails, PushCancelJobUpdate } from '@/server/jobs'
import { PushStatusUpdate } from '@/server/statusUpdates'
import { ChangeVehicleOnKorvel, pushOsvAxleConfig } from '@/server/vehicles'
import { AddJobToUploadQueue } from '@/upload/snapshots'
import { closeJob } from './currentJob'
import { CreateNewJob } from './newJob'
import { unnamedColumns, type Seen } from './seen'
import { takeServersCopy } from './serversCopy'
import { markStarted } from './steps'
import { UpdateJobLocalCopy } from './updates'

const push = '/TabletAPI/CompleteOrPauseJob'
const heartbeat = '/TabletAPI/SignalHeartbeat'

beforeEach(() => useBackOffice())

/**
 * Runs one step while the heartbeat is answered with status 0, which the device takes as having no
 * signal. The other paths keep the answers set for them. The second call names no status and so
 * brings the usual answer back before the caller goes on.
 */
async function withoutSignal<Answer>(step: () => Promise<Answer>): Promise<Answer> {
  await control('answers', { path: heartbeat, status: 0 })
  const answer = await step()
  await control('answers', { path: heartbeat })
  return answer
}

/**
 * Reads the server's record anew and reduces it to one text for each parent item, such as 'B1 11',
 * or 'A2 null' where no depth was entered. Sorting makes the lists independent of the server's
 * order. Work without a wheel gives ' 4' and comes first, as a space sorts before letters.
 */
const onServer = async () => {
  const { workItemList } = await LoadJobDetails(jobId)
  return workItemList!
    .filter(({ IsParent }) => IsParent)
    .map(({ WheelPosition, TreadDepth_Outer }) => `${WheelPosition} ${TreadDepth_Outer}`)
    .sort()
}
/**
 * Empties the list of prompts as it reads it, so a second call gives only what came since. A
 * prompt without a text gives false rather than dropping out, so an expected empty list also rules
 * out such prompts.
 */
const told = () => prompts.splice(0).map(prompt => 'text' in prompt && prompt.text)

/** How far the fitter has got when somebody else comes to the job. */
const states: Record<string, () => Promise<unknown>> = {
  'in hand when the page ended': async () => {
    await resume()
    await fit('B1', 11)
    // Leaves the job without close(), so B1 11 is on the device but no pause has been queued for
    // it.
    closeJob()
  },
  'paused and sent': async () => {
    await resume()
    await fit('B1', 11)
    await close()
    await upload()
  },
  'paused and waiting': async () => {
    await resume()
    await fit('B1', 11)
    await close()
  },
  refused: async () => {
    await resume()
    await fit('B1', 11)
    await close()
    await control('answers', { path: push, status: 400, times: 4 })
    await upload()
    // The prompts raised by the refusal itself are dropped, so that told() later reports only what
    // followed from the work of others.
    prompts.splice(0)
  },
  'resumed after it was sent': async () => {
    // B1 11 has reached the server here, and the job is merely open again with nothing new in it.
    await resume()
    await fit('B1', 11)
    await close()
    await upload()
    await resume()
    closeJob()
  },
}
/**
 * Pairs each of the five states with both ways to resume, which gives ten cases. Each carries the
 * function that wraps the resume step; with a signal it just runs the step.
 */
const cases = Object.keys(states).flatMap(state => [
  [state, 'with a signal', (step: () => Promise<unknown>) => step()] as const,
  [state, 'without a signal', withoutSignal] as const,
])

// Each side has its own wheels: B1 11 comes from before the interruption and A1 12 from after it,
// while A2 6, C1 5 and the order number come from elsewhere. None of them may push out another,
// and nobody is to be prompted.
test.each(cases)(
  '%s, then resumed %s: what others have done stays on the server beside the work of the fitter',
  async (state, _, resuming) => {
    await states[state]!()
    await elsewhere(async () => {
      await add('C1', 5)
      await fit('A2', 6)
      await rows(`update jobs set ordernumber = 'PO 2'`)
    })
    expect(await resuming(resume)).toHaveProperty('opens')
    await fit('A1', 12)
    await close()
    await upload()
    // The result has to hold after a further upload as well, when the device has already dealt
    // with the first answer.
    await upload()
    expect(await onServer()).toEqual(['A1 12', 'A2 6', 'B1 11', 'C1 5'])
    expect([(await LoadJobDetails(jobId)).orderNumber, told()]).toEqual(['PO 2', []])
  },
)

// Doubles the ten cases for both ways of ending. The ending stands before the resuming function in
// each row because the placeholders of the title are filled in order, and %i needs the number.
test.each(cases.flatMap(([state, signal, resuming]) => [13, 15].map(end => [state, signal, end, resuming] as const)))(
  '%s, then resumed %s: a job that has ended on the server (%i) has ended here, and is not opened again',
  async (state, signal, end, resuming) => {
    await states[state]!()
    if (end === 15) await PushCancelJobUpdate(jobId)
    else await elsewhere(() => fit('A2', 6), true)
    // Taken before the device hears of the ending. Comparing the whole record with it later shows
    // that neither the resuming nor the uploads changed a job that had ended.
    const ended = await LoadJobDetails(jobId)
    const resumed = await resuming(resume)
    // Without a signal the device can't know of the ending and opens the job as usual. It finds
    // out at the upload, after A1 12 has been entered in vain.
    expect(resumed).toEqual(
      signal === 'without a signal' ? { opens: 'job-main' } : end === 15 ? 'Cancellation' : 'Completion',
    )
    if (typeof resumed === 'object') {
      await fit('A1', 12)
      await close()
    }
    await upload()
    await upload()
    expect(await LoadJobDetails(jobId)).toEqual(ended)
    // A cancelled job leaves the device altogether, while a completed one stays there with status
    // 12.
    expect(await rows('select status from jobs')).toEqual(end === 15 ? [] : [[12]])
    expect(await rows('select id from uploadqueue')).toEqual([])
    // Work is lost if the fitter went on without a signal, or if what he did before had not
    // reached the server. The second is read from the name of the state: both states whose work
    // arrived have 'sent' in their names, so renaming a state can change what is expected here.
    const hasLostWork = typeof resumed === 'object' || !/sent/.test(state)
    // The pattern 'was c.*' fits both the cancelled and the completed wording.
    expect(told()).toEqual(
      hasLostWork ? [expect.stringMatching(/^Job \d+ \(VantroID: 50014\) was c.* by the office/)] : [],
    )
  },
)

test('what was deleted or changed back here stays so, also where the answer to the first upload was lost', async () => {
  const { orderNumber } = await LoadJobDetails(jobId)
  await resume()
  await add('D1', 9)
  await rows(`update jobs set ordernumber = 'PO 9'`)
  await close()
  // The server takes this upload in, but the device doesn't learn of it. The next lines make sure
  // of that, as the rest of the test would prove little if D1 9 had never arrived.
  await uploadWithoutAnswer()
  expect([await onServer(), (await LoadJobDetails(jobId)).orderNumber]).toMatchObject([
    expect.arrayContaining(['D1 9']),
    'PO 9',
  ])
  // Everything is now turned back compared with what the server holds. D1 must go although the
  // device has no confirmation that it ever arrived, and A1, which was there from the start, must
  // go too.
  await resume()
  await remove('D1')
  await remove('A1')
  await rows(`update jobs set ordernumber = ?`, orderNumber)
  await close()
  await upload()
  await upload()
  expect([await onServer(), (await LoadJobDetails(jobId)).orderNumber]).toEqual([['A2 null', 'B1 7'], orderNumber])
})

/**
 * One whole visit of the fitter: resume, work, close. It queues a copy but doesn't upload, so the
 * caller decides when, and with what answer, the copy is sent.
 */
const pause = async (work: () => Promise<unknown>) => {
  await resume()
  await work()
  await close()
}

/** Brings the job to the device, and leaves all as it is. */
const visit = async () => {
  await pause(async () => {})
  await upload()
}

// B2 7 is entered twice and deleted once before anything is sent, so it must arrive exactly once.
// C1 and B1 have the same reading of 7, so equal values alone must not be taken for the same piece
// of work.
test('work that was entered, deleted and entered again without a signal arrives, beside equal work of a colleague', async () => {
  await visit()
  await withoutSignal(async () => {
    await pause(() => add('B2', 7))
    await pause(async () => {
      await remove('B2')
      await fit('A2', 6)
      await add('B2', 7)
    })
  })
  await elsewhere(() => add('C1', 7))
  await upload()
  expect(await onServer()).toEqual(['A1 9', 'A2 6', 'B1 7', 'B2 7', 'C1 7'])
})

// The device last had 5 confirmed, sent 8 without hearing back, and now holds 5 again. Compared
// with the confirmed value nothing has changed, yet the server has 8, so the 5 must be sent all
// the same.
test('a reading that was corrected back stays, though the server has got the wrong one with a lost answer', async () => {
  await pause(() => fit('B1', 5))
  await upload()
  await pause(() => fit('B1', 8))
  await uploadWithoutAnswer()
  await pause(() => fit('B1', 5))
  await upload()
  expect([
    await rows(`select treaddepthouter from workitems where wheelposition = 'B1' and isparent = 'true'`),
    await onServer(),
  ]).toEqual([[[5]], expect.arrayContaining(['B1 5'])])
})

// The same 5, 8, 5 as above with one more disturbance before the correction arrives. In the second
// case the server holds the colleague's 6, and the fitter's 5 still has to win because he entered
// it himself.
test.each<[string, typeof withoutSignal, () => Promise<unknown>]>([
  ['the server refuses his correction', withoutSignal, () => control('answers', { path: push, status: 400, times: 8 })],
  ['a colleague works there', step => step(), () => elsewhere(() => fit('B1', 6))],
])('a reading that was corrected back after a lost answer stays, also if %s', async (_, correcting, happens) => {
  await pause(() => fit('B1', 5))
  await upload()
  await pause(() => fit('B1', 8))
  await uploadWithoutAnswer()
  await correcting(() => pause(() => fit('B1', 5)))
  await happens()
  await upload()
  await visit()
  expect(await onServer()).toContain('B1 5')
})

// Here the 8 is the fitter's last word, and the 5 comes from the colleague. A server value equal
// to the last confirmed one could look as if the 8 had never arrived; sending it again would
// overwrite the colleague.
test('a colleague corrects a reading back, of which the server has not answered: his counts', async () => {
  await pause(() => fit('B1', 5))
  await upload()
  await pause(() => fit('B1', 8))
  await uploadWithoutAnswer()
  await resume()
  // He only looks at the job: without close() this visit queues no new copy.
  closeJob()
  await elsewhere(() => fit('B1', 5))
  await upload()
  expect(await onServer()).toContain('B1 5')
})

test('a reading that was corrected back stays where the server lists work in another order, with another date, and leaves out values', async () => {
  const details = '/TabletAPI/GetJobDetails_ForJobId'
  await pause(async () => {
    await rows(`update workitems set comments = 'Kerb' where wheelposition = 'B1'`)
    // Puts a second item at B1, so that the wheel alone does not tell which item is which. Both
    // have to end at 5.
    await add('B1', 5)
    await fit('B1', 5)
    await rows(`update workitems set serialnumber = 'S 1' where wheelposition = 'B1'`)
  })
  await upload()
  await pause(() => fit('B1', 8))
  await uploadWithoutAnswer()
  await withoutSignal(() => pause(() => fit('B1', 5)))
  const { workItemList, ...job } = await LoadJobDetails(jobId)
  // The same work as the server might list it: no serial number, and dates five seconds later
  // where there is one. An empty date stays empty. Together with the reversed order this rules out
  // matching by position or by exact equality of all values.
  const inOtherForm = workItemList!.map(item => ({
    ...item,
    SerialNumber: null,
    CompletedDate: item.CompletedDate && item.CompletedDate + 5000,
  }))
  await answers(details, { ...job, workItemList: inOtherForm.reverse() })
  await upload()
  // Takes the prepared answer away again; otherwise the following check would read that answer
  // instead of the server's true record.
  await control('answers', { path: details })
  expect(await onServer()).toEqual(['A1 9', 'A2 null', 'B1 5', 'B1 5'])
})

// The waiting copy was made without a signal and still shows A1 as cleared. That clearing was
// already sent, so it must not be applied again to the colleague's A1 4.
test('a colleague works at a wheel that the fitter has cleared: his work stays', async () => {
  await pause(() => remove('A1'))
  await upload()
  await elsewhere(() => add('A1', 4))
  await withoutSignal(() => pause(() => fit('B1', 11)))
  await upload()
  expect(await onServer()).toEqual(['A1 4', 'A2 null', 'B1 11'])
})

test('the fitter resumes while his pause is on its way: what he has just entered does not turn back', async () => {
  await pause(() => fit('B1', 11))
  // This record still has B1 7. It is handed out only after the upload has brought 11 to the
  // server, so it is out of date when it arrives and must not be taken for a later change by
  // somebody else.
  const before = await LoadJobDetails(jobId)
  const question = await hold('/TabletAPI/GetJobDetails_ForJobId')
  const resumed = resume()
  await question.isAsked()
  await upload()
  await question.answer({ body: before })
  await resumed
  expect(await rows(`select treaddepthouter from workitems where wheelposition = 'B1' and isparent = 'true'`)).toEqual([
    [11],
  ])
})

test('what the fitter enters while his pause is on its way stays his, whatever a colleague enters then', async () => {
  await pause(() => fit('B1', 11))
  const sending = await hold(push)
  const uploaded = upload()
  await sending.isAsked()
  // The push on its way carries 11, and the fitter enters 12 before it is answered. The answer
  // therefore confirms only the 11; if it counted for the 12 too, the colleague's 6 would replace
  // it.
  await withoutSignal(resume)
  await fit('B1', 12)
  closeJob()
  await sending.answer()
  await uploaded
  await elsewhere(() => fit('B1', 6))
  await visit()
  expect(await onServer()).toContain('B1 12')
})

// Having been sent and confirmed, the item's absence from the server means that somebody deleted
// it, and not that it has yet to arrive.
test('a colleague deletes work without a wheel that was sent from here: it does not come back', async () => {
  await pause(() => add('', 3))
  await upload()
  await elsewhere(() => remove(''))
  await visit()
  expect(await onServer()).toEqual(['A1 9', 'A2 null', 'B1 7'])
})

test('the office opens a completed job again: what only the device knows is still there', async () => {
  await pause(async () => {
    await fit('B1', 11)
    await rows(
      `update workitems set DamageSize = 12, PressureAfter = 120, comments = 'Kerb' where wheelposition = 'B1' and isparent = 'true'`,
    )
  })
  await resume()
  await close(true)
  await upload()
  await PushStatusUpdate({ jobId, statusId: 9, comments: '', depotId: 0, createdDate: Date.now() })
  // The list of jobs is fetched before resuming, so that the device learns that the completed job
  // is open again.
  await PopulateJobsTable()
  expect(await resume()).toEqual({ opens: 'job-main' })
  expect(
    await rows(
      `select DamageSize, PressureAfter, comments from workitems where wheelposition = 'B1' and isparent = 'true'`,
    ),
  ).toEqual([[12, 120, 'Kerb']])
})

// The server is sent the damage size in front of the comment. If that text came back into the
// device's comment and was sent again, the size would stand there twice. The check compares the
// whole comment, so a doubled prefix fails.
test('the answer to a completion is lost, and the office opens the job again: the comments say once what was damaged', async () => {
  await pause(() =>
    rows(`update workitems set DamageSize = 12, comments = 'Kerb' where wheelposition = 'B1' and isparent = 'true'`),
  )
  await upload()
  await resume()
  await close(true)
  await uploadWithoutAnswer()
  await PushStatusUpdate({ jobId, statusId: 9, comments: '', depotId: 0, createdDate: Date.now() })
  await upload()
  const { workItemList } = await LoadJobDetails(jobId)
  expect(workItemList!.map(({ Comments }) => Comments)).toContain('Damage Size: 12mm| Kerb')
})

// The fitter's copy was made before the others' values existed. Only thirdpartyref was changed in
// it, so its older mileage, day rate and order number must not go out as his.
test('a copy waits here, and a colleague enters values for the whole job: his arrive, and so do those of the fitter', async () => {
  await pause(() => rows(`update jobs set thirdpartyref = 'Ref 1'`))
  await elsewhere(() => rows(`update jobs set mileage = 4711, dayrate = 'true', ordernumber = 'PO 2'`))
  await upload()
  expect(await LoadJobDetails(jobId)).toMatchObject({
    recordedDistanceCovered: 4711,
    rates_DayRate: true,
    orderNumber: 'PO 2',
    thirdPartyReference: 'Ref 1',
  })
})

// The order number goes from the first value to PO 2 and back. Seen from the first value nothing
// has changed, so the step back is noticed only if the device compares with the PO 2 it took over
// in between.
test.each<[string, (setBack: () => Promise<unknown>) => Promise<unknown>]>([
  ['the fitter', setBack => setBack()],
  ['the office', elsewhere],
])('%s sets an order number back that the device had taken over: it stays so', async (_, work) => {
  const { orderNumber } = await LoadJobDetails(jobId)
  await visit()
  await elsewhere(() => rows(`update jobs set ordernumber = 'PO 2'`))
  await pause(() => work(() => rows('update jobs set ordernumber = ?', orderNumber)))
  await upload()
  expect((await LoadJobDetails(jobId)).orderNumber).toBe(orderNumber)
})

test.each([
  ['pauses', false],
  ['completes', true],
])('the fitter %s, and the office takes back what he has entered: it does not come back', async (_, isComplete) => {
  const values = async () => {
    const { rates_SiteCharge, orderNumber, recordedDistanceCovered } = await LoadJobDetails(jobId)
    return [rates_SiteCharge, orderNumber, recordedDistanceCovered] as const
  }
  await resume()
  await rows('update jobs set mileage = 4000')
  await close()
  await upload()
  const before = await values()
  await resume()
  await rows(`update jobs set sitecharge = 'true', ordernumber = 'PO 9', mileage = 4711`)
  await close(isComplete)
  await upload()
  expect(await values()).toEqual([true, 'PO 9', 4711])
  // A completed job has to be opened again by the office before the fitter can resume it further
  // down; a paused one needs no such step.
  if (isComplete) await PushStatusUpdate({ jobId, statusId: 9, comments: '', depotId: 0, createdDate: Date.now() })
  const [, ordered, driven] = before
  await elsewhere(() => rows(`update jobs set sitecharge = 'false', ordernumber = ?, mileage = ?`, ordered, driven))
  // Makes sure that the office's values are in place before the device takes part again, so that a
  // difference at the end can come only from the device.
  expect(await values()).toEqual(before)
  await PopulateJobsTable()
  await resume()
  await close(true)
  await upload()
  expect(await values()).toEqual(before)
})

// asked() gives the requests since its last call, so the first call clears what the visit caused.
// The push must be the last request of the upload, with no question for the job's details after
// it.
test('a pause with nothing but work at wheels costs no further question', async () => {
  await visit()
  await pause(() => fit('B1', 11))
  await asked()
  await upload()
  expect((await asked()).at(-1)).toMatchObject({ path: push })
})

test('a colleague has had the work signed: the signature is here with its name', async () => {
  await visit()
  await elsewhere(() =>
    rows(`update jobs set signaturestimestamp = 1797757200000, drivername = 'Ida', driversignatureimage = 'data:ida'`),
  )
  await resume()
  expect(await rows('select drivername, driversignatureimage from jobs')).toEqual([['Ida', 'data:ida']])
})

// Where both entered the same value, the fitter's 77 and PO 9 win over 5 and PO 2. At A2 only the
// colleague did something, so his 6 stays.
test('values that the fitter has entered stay beside those of others', async () => {
  await visit()
  await withoutSignal(() => pause(() => rows(`update jobs set mileage = 77, ordernumber = 'PO 9'`)))
  await elsewhere(async () => {
    await fit('A2', 6)
    await rows(`update jobs set ordernumber = 'PO 2', mileage = 5`)
  })
  await upload()
  expect([await LoadJobDetails(jobId), await onServer()]).toMatchObject([
    { recordedDistanceCovered: 77, orderNumber: 'PO 9' },
    ['A1 9', 'A2 6', 'B1 7'],
  ])
})

// The item has left A2 on both sides. Treated as two separate pieces of work it would end up at C1
// and at D1; it has to be recognised as one.
test('both have moved the same work: it is there once, where the fitter has put it', async () => {
  const move = (to: string) => rows(`update workitems set wheelposition = ? where wheelposition = 'A2'`, to)
  await visit()
  await withoutSignal(() => pause(() => move('C1')))
  await elsewhere(() => move('D1'))
  await upload()
  await upload()
  expect(await onServer()).toEqual(['A1 9', 'B1 7', 'C1 null'])
})

// The moves run in the listed order: B1 has to be emptied into C1 before A2 moves to B1, or else
// both items would travel on to C1. In both cases the fitter's own arrangement of the wheels is
// what remains.
test.each([
  ['one wheel', [['A2', 'C1']]],
  [
    'several wheels in turn',
    [
      ['B1', 'C1'],
      ['A2', 'B1'],
    ],
  ],
])('others have moved work at %s, and the fitter works at the last: no wheel changes', async (_, moves) => {
  await visit()
  await withoutSignal(() => pause(() => add('C1', 12)))
  await elsewhere(async () => {
    for (const [from, to] of moves)
      await rows('update workitems set wheelposition = ? where wheelposition = ?', to!, from!)
  })
  await upload()
  expect(await onServer()).toEqual(['A1 9', 'A2 null', 'B1 7', 'C1 12'])
})

// Two items with no wheel and the same reading can't be told apart by their content. The lost
// answer also leaves the device unsure whether they arrived, so the result must have neither the
// old pair nor a doubled one.
test.each([
  ['corrects', `update workitems set treaddepthouter = 4 where wheelposition = ''`, [' 4', ' 4']],
  ['deletes', `delete from workitems where wheelposition = ''`, []],
])('the fitter %s work without a wheel, whose answer was lost: it does not come back', async (_, change, left) => {
  await visit()
  await pause(async () => {
    await add('', 3)
    await add('', 3)
  })
  await uploadWithoutAnswer()
  await withoutSignal(() => pause(() => rows(change)))
  await upload()
  expect(await onServer()).toEqual([...left, 'A1 9', 'A2 null', 'B1 7'])
})

/** Gives the server's id of a job that the fitter has made, and that the server knows. */
async function makeJob() {
  await CreateNewJob({ jobTypeId: 1, location: 'Yard 2', fleetId: 1, vehicleId: '10009', vrm: '', startedDate: 1 }, [])
  await upload()
  return (await rows('select id from jobs'))[0]![0] as string
}

test('the office gives a job that was made on the device an order number: it stays', async () => {
  const madeId = await makeJob()
  await answers('/TabletAPI/GetJobDetails_ForJobId', { ...(await LoadJobDetails(madeId)), orderNumber: 'PO 2' })
  await UpdateJobLocalCopy(madeId, false, {})
  await AddJobToUploadQueue(madeId, false)
  await asked()
  await upload()
  // The order number comes from the office and the location from the device, and the one push has
  // to carry both.
  expect((await asked()).find(({ path }) => path === push)!.body).toMatchObject({
    orderNumber: 'PO 2',
    location: 'Yard 2',
  })
})

test('the office cancels a job that was made on the device, before anything was entered: nothing to tell', async () => {
  const madeId = await makeJob()
  await PushCancelJobUpdate(madeId)
  expect(await resumeJob(madeId, 1)).toBe('Cancellation')
  await upload()
  expect([await rows('select id from jobs'), told()]).toEqual([[], []])
})

// Starting a job changes it on the device, but that is no work of the fitter's, so the
// cancellation removes the job without a prompt.
test('the office cancels a job that was started, before anything was entered: nothing to tell', async () => {
  await takeServersCopy(await LoadJobDetails(jobId))
  await markStarted(jobId, [])
  await PushCancelJobUpdate(jobId)
  expect([await resume(), await rows('select id from jobs'), told()]).toEqual(['Cancellation', [], []])
})

const completeAtOffice = () =>
  PushStatusUpdate({ jobId, statusId: 13, comments: '', depotId: 0, createdDate: Date.now() })

test('the office completes a job that was signed before an earlier pause: what the fitter has done since is lost, and he is told', async () => {
  await resume()
  await rows(`update jobs set signaturestimestamp = 1797757200000`)
  await close()
  await upload()
  await withoutSignal(resume)
  await add('C1', 12)
  // Dates the completing copy a minute after the earlier pause. Without fake timers switched on,
  // Vitest changes only the date here, so waiting steps still run.
  vi.setSystemTime(Date.now() + 60_000)
  await UpdateJobLocalCopy(jobId, true, {})
  await AddJobToUploadQueue(jobId, true)
  // The true time has to be back before the office completes the job, as that update is dated with
  // Date.now().
  vi.useRealTimers()
  closeJob()
  await completeAtOffice()
  await upload()
  expect(told()).toEqual([expect.stringMatching(/was completed by the office/)])
})

// The server took the pause in, so B1 11 and the three values are not lost. The device has to find
// that out by comparing them with the server's record, since no answer ever told it so.
test('the office completes a job of which it has everything, though the answer to the pause was lost: nothing to tell', async () => {
  await resume()
  await fit('B1', 11)
  await rows(`update jobs set mileage = 77, dayrate = 'false', ordernumber = 'PO 9'`)
  await close()
  await uploadWithoutAnswer()
  await completeAtOffice()
  await upload()
  expect([await rows('select status from jobs'), told()]).toEqual([[[12]], []])
})

// The report saves a row for each wheel, also for the unchanged A2 and B1. If saving alone made
// them the fitter's, their old values would overwrite the colleague's 6 and 5.
test('a tyre report writes all wheels, but only those that the fitter has changed become his', async () => {
  await resume()
  setVehicle({ wheelPositions: ['A1', 'A2', 'B1'] })
  const report = await openReport()
  report.rows[0]!.treadDepthOuter = '12'
  await SaveDetails(report)
  await close()
  await elsewhere(async () => {
    await fit('A2', 6)
    await fit('B1', 5)
  })
  await upload()
  expect(await onServer()).toEqual(['A1 12', 'A2 6', 'B1 5'])
})

test('while the fitter has the job open, news of others waits, and so does the upload', async () => {
  await resume()
  await close()
  await elsewhere(() => add('C1', 5))
  await withoutSignal(resume)
  // The job is open, so this upload neither brings C1 to the device nor sends the waiting copy,
  // and the server keeps the colleague's C1 5.
  await upload()
  expect([await rows(`select id from workitems where wheelposition = 'C1'`), await onServer()]).toMatchObject([
    [],
    expect.arrayContaining(['C1 5']),
  ])
  // His form for the same wheel was open.
  await add('C1', 12)
  await close()
  await upload()
  await upload()
  // Both have entered work at C1. The fitter's 12 takes the place of the 5, and the wheel is not
  // listed twice.
  expect(await onServer()).toEqual(['A1 9', 'A2 null', 'B1 7', 'C1 12'])
})

test('a job on hold from before the device kept note of what it has seen ends without a word', async () => {
  await states['paused and sent']!()
  // Without the note the device can't tell whether work is lost. The job ends with status 12 all
  // the same, and the fitter is told nothing.
  await rows('update jobs set seen = null')
  await elsewhere(() => fit('A2', 6), true)
  expect((await PopulateJobsTable()).map(job => job.jobId)).not.toContain(jobId)
  await upload()
  expect([await rows('select status from jobs'), told()]).toEqual([[[12]], []])
})

// The note is put into the SQL text as it stands, so null is a true SQL null and the other form
// brings its own quotes. With type 2 the colleague's 6 is taken over; with type 5 the device keeps
// its 11.
test.each([
  ['the server had all of it', 2, 'null', 'B1 6'],
  ['the server had all of it, with a note of another form', 2, `'{"work":{},"order":{}}'`, 'B1 6'],
  ['it is an inspection, which can have been resumed', 5, 'null', 'B1 11'],
])('a job from before an update of the app, and a colleague has worked there: %s', async (_, type, seen, left) => {
  await states['paused and sent']!()
  await rows(`update jobs set jobtypeid = ?, seen = ${seen}`, type)
  await elsewhere(() => fit('B1', 6))
  await takeServersCopy(await LoadJobDetails(jobId))
  const [work] = await rows(
    `select 'B1 ' || treaddepthouter from workitems where wheelposition = 'B1' and isparent = 'true'`,
  )
  expect(work).toEqual([left])
})

test.each([
  ['names one column less', true],
  ['has no names', false],
])('the note of an earlier version %s: what a colleague has done arrives all the same', async (_, hasNames) => {
  await states['paused and sent']!()
  const [[noted]] = (await rows('select seen from jobs')) as [[string]]
  const { columns, ...note } = JSON.parse(noted) as Seen
  // Either the first column is dropped and the rest are named, or all columns stay and their names
  // are left out, in which case their fixed order has to do.
  const left = unnamedColumns.slice(hasNames ? 1 : 0)
  for (const [place, content] of Object.entries(note.work.onDevice)) {
    // A place holds one JSON list for each item, each ended by a line break. Trimming comes first,
    // because the last break would otherwise give an empty piece that JSON.parse rejects.
    const items = content!.trim().split('\n')
    // Picks the values by column name, so they follow the order of the remaining columns whatever
    // order the note was written in.
    const inColumns = items.map(item => left.map(column => (JSON.parse(item) as unknown[])[columns.indexOf(column)]))
    note.work.onDevice[place] = inColumns.map(values => `${JSON.stringify(values)}\n`).join('')
  }
  await rows('update jobs set seen = ?', JSON.stringify(hasNames ? { ...note, columns: left } : note))
  await elsewhere(() => fit('B1', 6))
  await resume()
  await close()
  await upload()
  expect(await onServer()).toContain('B1 6')
})

test('ordered work that somebody has taken off, or moved to another wheel, does not come back', async () => {
  await states['paused and sent']!()
  await elsewhere(async () => {
    await remove('A1')
    await rows(`update workitems set wheelposition = 'C1' where wheelposition = 'A2'`)
  })
  await resume()
  await close()
  await upload()
  expect(await onServer()).toEqual(['B1 11', 'C1 null'])
})

// The server refuses the job's details and says that it is no longer allocated. If the pause was
// sent, the job can go; if it still waits, the job stays and even opens, so that B1 11 is not
// lost.
test.each([
  ['paused and sent', 'notAllocated', []],
  ['paused and waiting', { opens: 'job-main' }, [[jobId]]],
])(
  '%s, and then given to somebody else: the job leaves the device if the server has all of it',
  async (state, outcome, left) => {
    await states[state]!()
    await control('answers', { path: '/TabletAPI/GetJobDetails_ForJobId', status: 403 })
    await answers('/KorvelAPI/JobAllocationCheck', false)
    expect([await resume(), await rows('select id from jobs')]).toEqual([outcome, left])
  },
)

test('a record of the server that can not be read keeps no work on the device', async () => {
  await states['paused and waiting']!()
  const job = await LoadJobDetails(jobId)
  // Only one request gets the unreadable date. The upload must go through in spite of it, and the
  // check afterwards reads a proper record again.
  await control('answers', {
    path: '/TabletAPI/GetJobDetails_ForJobId',
    body: { ...job, scheduledDate: 'soon' },
    times: 1,
  })
  await upload()
  expect(await onServer()).toContain('B1 11')
})

// This time the unreadable record is given at every request, but its status can still be read.
// That is enough to end the job, empty the queue and tell the fitter once.
test('a job that has ended on the server ends here, also if the record of it can not be read', async () => {
  await states['paused and waiting']!()
  const job = await LoadJobDetails(jobId)
  await answers('/TabletAPI/GetJobDetails_ForJobId', { ...job, jobStatusId: 13, scheduledDate: 'soon' })
  await upload()
  expect([await rows('select status from jobs'), await rows('select id from uploadqueue'), told().length]).toEqual([
    [[12]],
    [],
    1,
  ])
})

const findVehicle = '/TabletAPI/GetVehicle_ForVrmAndFleetNumber'
// Axles belong to a vehicle. Where the office's vehicle 10009 counts, the '2S;2D;' noted on the
// device is not sent with it, whether or not the device finds the vehicle. Where the fitter chose
// 10010 himself, his vehicle and its axles win.
test.each([
  ['the fitter has not', 'finds it', false, '10009', 'null'],
  ['the fitter has not', 'can not find it', false, '10009', 'null'],
  ['the fitter has, too', 'finds it', true, '10010', '2S;2D;'],
])(
  'the office has given the job another vehicle, %s, and the device %s',
  async (_, search, isMoved, vehicleId, axles) => {
    await resume()
    await ChangeVehicleOnKorvel(jobId, '10009')
    if (search === 'can not find it') await control('answers', { path: findVehicle, body: null })
    await rows(`update jobs set osvaxleconfig = '2S;2D;'`)
    if (isMoved) await rows(`update jobs set vehicleid = '10010', hasVehicleChanged = 'true'`)
    await close()
    await asked()
    await upload()
    const { body } = (await asked()).find(({ path }) => path === push)!
    expect(body).toMatchObject({ vehicleId, osvaxleconfig: axles })
    expect((await LoadJobDetails(jobId)).vehicleId).toBe(Number(vehicleId))
  },
)

test('the office gives a job on hold another vehicle: the fitter finds it there', async () => {
  await states['paused and sent']!()
  await ChangeVehicleOnKorvel(jobId, '10009')
  await resume()
  expect(await rows('select vehicleid from jobs')).toEqual([[10_009]])
})

// If the pause was sent, resuming brings the third axle and nothing is pushed. If it still waits,
// the upload has to take the new axles over first, and its single push carries '2S;2D;2D;' rather
// than the older two axles.
test.each([true, false])(
  'a colleague has corrected the axles and worked at a new wheel: the work comes with its axle (sent before: %s)',
  async isSent => {
    await resume()
    await rows(`update jobs set osvaxleconfig = '2S;2D;'`)
    await close()
    if (isSent) await upload()
    const { vehicleId } = await LoadJobDetails(jobId)
    await pushOsvAxleConfig(vehicleId, '2S;2D;2D;')
    await elsewhere(() => add('C1', 5))
    await asked()
    if (isSent) await resume()
    else await upload()
    expect(await rows('select osvaxleconfig from jobs')).toEqual([['2S;2D;2D;']])
    const sent = (await asked()).filter(({ path }) => path === push).map(({ body }) => body)
    expect(sent).toMatchObject(isSent ? [] : [{ osvaxleconfig: '2S;2D;2D;' }])
  },
)
