/*
 * Plays the change of a job's vehicle through against a test back office and a test database. A
 * vehicle is first chosen or entered, which sets the chosen vehicle, and `accept` then moves the
 * job to it. `where` reads the outcome back from the device, the upload queue, the session and the
 * server, so that one list shows whether the four agree. Server faults are set up with `control`
 * between choosing and accepting. The last tests cover the entering of new vehicles through
 * `chooseEntered`.
 */
import { beforeEach, expect, test } from 'vitest'
import { asked, control, hold as holdAnswer, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { session } from '@/device/stores'
import { ScreenLeft } from '@/components/actions'
import { LoadJobDetails } from '@/server/jobs'
import { UploadPendingNewVehicles } from '@/upload/newVehicles'
import { duringUpload } from '@/upload/run'
import { chosenVehicle, currentVehicle, setChosenVehicle, setCurrentVehicle } from '@/vehicles/current'
import { vehicleOf } from '@/vehicles/record'
import { acceptChange } from './accept'
import {
  chooseEntered,
  GetVehicleDataForSelected,
  SelectCompanyVehicle,
  type Entered,
  type ShownVehicle,
} from './choice'
import { changeVehicleTexts } from './texts'

const { english: texts } = changeVehicleTexts
const job = '50001'
/**
 * Status 0 stands for a request that gets no answer, which is how the cases below play a lost
 * connection.
 */
const heartbeat = { path: '/TabletAPI/SignalHeartbeat', status: 0 }
const details = { path: '/TabletAPI/GetJobDetails_ForJobId', status: 500 }
const move = { path: '/TabletAPI/ChangeJobVehicle', status: 500 }

let told: string[]
let left: boolean
/**
 * Alerts are collected in `told` instead of being shown, so a test can compare the texts and their
 * number.
 */
const screen = { alert: async (text: string) => void told.push(text), isLeft: () => left }
const accept = (named: string | null = null) => acceptChange(named, texts, screen)

beforeEach(async () => {
  useBackOffice()
  told = []
  left = false
  session.set('usercompanyid', '3')
  session.set('currentjobid', job)
  session.set('policiesShown', 'true')
  // Names are stored encoded: `O%27N 40` must come out as `O'N 40`. The id T1 has the form of a
  // vehicle made on the device, which the server does not know.
  await rows(`insert into cache_vehicledata (id, vrm, make, fleetid, fleetnumber, istrailer, osvaxleconfig) values
    ('0', 'ZERO', '', 100, '', 'false', null), ('10000', 'OLD 1', '', 100, 'F1', 'false', '2S;'),
    ('10040', 'O%27N 40', 'Strand', 100, '', 'true', '2S;4D;'), ('T1', 'NEW 1', '', 100, '', 'false', null)`)
  // The queue has the job from the start, but the `jobs` table does not. A test that needs the job
  // on the device calls `hold` first.
  await rows(`insert into uploadqueue (jobid, vehicleid) values (?, '10000')`, job)
  const row = {
    id: '10000',
    vrm: 'OLD 1',
    make: '',
    fleetid: 100,
    fleetnumber: 'F1',
    istrailer: 'false',
    osvaxleconfig: '2S;',
  }
  setCurrentVehicle(await vehicleOf(row as never))
})
const hold = () => rows(`insert into jobs (id, vehicleid, vehiclevrm) values (?, 10000, 'OLD 1')`, job)

/** The job's vehicle on the device, in its queue, in the session and on the server. */
async function where() {
  // Without a `jobs` row `device` is undefined and its two values drop out, so the list has three
  // entries instead of five.
  const [device] = await rows('select vehicleid, hasVehicleChanged from jobs')
  const [queued] = await rows('select vehicleid from uploadqueue')
  // A case may have set status 500 for this path. This answer without a fault lets the check
  // itself read the job from the server once.
  await control('answers', { path: details.path, times: 1 })
  const { vehicleId } = await LoadJobDetails(job)
  return [...(device ?? []), queued![0], currentVehicle()!.vehicleId, vehicleId === 10_040 ? 'moved' : 'not']
}

// With the job on the device the change is kept in every case, and `accept` gives true. Only
// hasVehicleChanged differs: it goes back to 'false' once the server has taken the change, and
// otherwise stays 'true'. The fitter is told only of a refusal.
test.each([
  ['the server takes it', '10040', [], true, ['10040', 'false', '10040', '10040', 'moved'], undefined],
  ['there is no connection', '10040', [heartbeat], true, ['10040', 'true', '10040', '10040', 'not'], undefined],
  ["the server's job can not be read", '10040', [details], true, ['10040', 'true', '10040', '10040', 'not'], undefined],
  ['the server refuses', '10040', [move], true, ['10040', 'true', '10040', '10040', 'not'], texts.warning_changekept],
  ['the vehicle was made here', 'T1', [], true, ['T1', 'true', 'T1', 'T1', 'not'], undefined],
])('a job that is held here, when %s', async (_, vehicle, answers, done, places, alert) => {
  await hold()
  await GetVehicleDataForSelected(vehicle)
  for (const answer of answers) await control('answers', answer)
  // Without an alert the expected list is cut to one entry, because `[true, undefined]` would not
  // equal `[true]`.
  expect([await accept(), ...told]).toEqual([done, alert].slice(0, alert ? 2 : 1))
  expect(await where()).toEqual(places)
})

// Here `hold` is not called, so the device has no row that could keep the change. Unless the
// server takes it, the queue and the session stay at 10000, `accept` gives false and the fitter is
// told.
test.each([
  ['the server takes it', '10040', [], true, ['10040', '10040', 'moved']],
  ['there is no connection', '10040', [heartbeat], false, ['10000', '10000', 'not']],
  ["the server's job can not be read", '10040', [details], false, ['10000', '10000', 'not']],
  ['the server refuses', '10040', [move], false, ['10000', '10000', 'not']],
  ['the vehicle was made here', 'T1', [], false, ['10000', '10000', 'not']],
])('a job that only the server has, when %s', async (_, vehicle, answers, done, places) => {
  await GetVehicleDataForSelected(vehicle)
  for (const answer of answers) await control('answers', answer)
  expect([await accept(), ...told]).toEqual(done ? [true] : [false, texts.warning_notchanged])
  expect(await where()).toEqual(places)
})

// The copy in `queue_jobs` still names vehicle 10000. While an upload runs, the change is
// therefore written on the device only: the server's job is not moved, and hasVehicleChanged stays
// 'true' for the next upload.
test('a copy of the job that is on its way can not take the change back: the next one tells of it', async () => {
  await hold()
  await rows(`insert into queue_jobs (jobid, vehicleid) values (?, '10000')`, job)
  await GetVehicleDataForSelected('10040')
  await duringUpload(async () => expect(await accept()).toBe(true))
  expect(await where()).toEqual(['10040', 'true', '10040', '10040', 'not'])
})

test('a vehicle that was only named is read then, and its policies show again; without one nothing happens', async () => {
  await hold()
  // Neither a missing choice nor the unknown id 99 gives a vehicle, so both calls give false with
  // the same warning and write nothing.
  expect([await accept(), await accept('99'), ...told]).toEqual([
    false,
    false,
    texts.warning_selectvehicle,
    texts.warning_selectvehicle,
  ])
  // The vehicle id is still the number that `hold` inserted. An accepted change writes it as text,
  // as in '10040'.
  expect(await where()).toEqual([10_000, 'false', '10000', '10000', 'not'])
  expect(await accept('10040')).toBe(true)
  // The axles `2S;4D;` give two wheels on A and four on B, six positions in all. The session value
  // policiesShown, set before the test, must be gone afterwards.
  expect([currentVehicle(), session.get('policiesShown')]).toMatchObject([
    { vrm: `O'N 40`, wheelPositions: ['A1', 'B1', 'B2', 'B4', 'B3', 'A2'] },
    null,
  ])
  // Three calls leave one log row, since the two that found no vehicle do not log a change.
  expect(await rows(`select description from log where location = 'DisplayAcceptModal'`)).toEqual([
    [`Vehicle Changed for Vantro ID: ${job}`],
  ])
})

test.each(['jobs', 'uploadqueue'])(
  'where %s can not be written all stays, and it can be accepted again',
  async table => {
    await hold()
    await GetVehicleDataForSelected('10040')
    // The trigger makes one of the two updates fail. Whichever it is, the other table must be
    // unchanged too, so both writes stand or fall together, and the session follows only after
    // them.
    await rows(`create trigger refuse before update on ${table} begin select raise(abort, 'no'); end`)
    await expect(accept()).rejects.toThrow('Failed to update Job')
    expect(await where()).toEqual([10_000, 'false', '10000', '10000', 'not'])
    await rows('drop trigger refuse')
    // The choice outlives the failure, so accepting again needs no new selection.
    expect(await accept()).toBe(true)
  },
)

// The device is written before the server is asked, so it has 10040 in each case. Once the move
// has reached the server the job is moved there, yet hasVehicleChanged stays 'true', because
// nothing is written after the fitter has left.
test.each([
  ['the connection', heartbeat.path, ['SignalHeartbeat'], 'not'],
  ["the server's job", details.path, ['SignalHeartbeat', 'GetJobDetails_ForJobId'], 'not'],
  ['its answer', move.path, ['SignalHeartbeat', 'GetJobDetails_ForJobId', 'ChangeJobVehicle'], 'moved'],
])('who leaves while %s is waited for sends and writes nothing more', async (_, path, paths, server) => {
  await hold()
  await GetVehicleDataForSelected('10040')
  const waited = await holdAnswer(path)
  // The expectation is attached before the answer is released, so that the rejection has a handler
  // when it comes.
  const accepted = expect(accept()).rejects.toThrow(ScreenLeft)
  await waited.isAsked()
  // Clearing the choice is enough to end the acceptance with `ScreenLeft`; `left` stays false
  // here.
  setChosenVehicle(null)
  await waited.answer()
  await accepted
  // The requests are read before `where`, which itself asks the server for the job.
  expect((await asked()).map(({ path }) => path.split('/').at(-1))).toEqual(paths)
  expect(await where()).toEqual(['10040', 'true', '10040', '10040', server])
})

/**
 * This is not reset between tests, so a test may rely on it only after its own call has shown
 * something.
 */
let shown: ShownVehicle | null
const show = (vehicle: ShownVehicle | null) => void (shown = vehicle)
const entering = {
  fleetId: 100,
  fleetName: 'Corley',
  show,
  tellNotCreated: () => screen.alert(texts.warning_notcreated),
  isLeft: () => left,
}
const entry = { vrm: `O'N 9`, fleetNumber: '', make: ' Strand', isTrailer: true }
/**
 * The left join gives null for `waiting` when the vehicle has no row in `pending_newvehicles`,
 * that is, when the server has already made it.
 */
const made = () =>
  rows(`select v.id, v.vrm, v.make, v.istrailer, companyid, p.vrm as waiting from cache_vehicledata v left join pending_newvehicles p on p.id = v.id
  where v.vrm = 'O%27N 9' or v.vrm = 'F-7'`)
const create = '/TabletAPI/CreateVehicle'

test.each([
  ['the server makes it', [], {}, ['10200', 'O%27N 9', ' Strand', 'true', 3, null]],
  ['there is no connection', [heartbeat], {}, ['T1', 'O%27N 9', ' Strand', 'true', 3, 'O%27N 9']],
  ['the server names none', [{ path: create, body: 0 }], {}, ['T1', 'O%27N 9', ' Strand', 'true', 3, 'O%27N 9']],
  [
    'only a fleet number was entered',
    [heartbeat],
    { vrm: '', fleetNumber: 'F-7' },
    ['T1', 'F-7', ' Strand', 'true', 3, 'F-7'],
  ],
])('a new vehicle, when %s', async (_, answers, names, row) => {
  // With the prepared T1 gone, the next id given on the device is T1 again.
  await rows(`delete from cache_vehicledata where id = 'T1'`)
  for (const answer of answers) await control('answers', answer)
  await chooseEntered({ entry: { ...entry, ...names }, known: null }, entering)
  // Where only a fleet number was entered it is stored as the vrm too, while the screen goes on
  // showing an empty vrm.
  expect(await made()).toEqual([row])
  expect(shown).toEqual({
    vehicleId: row[0],
    vrm: entry.vrm,
    fleetNumber: '',
    fleetName: 'Corley',
    isNew: true,
    ...names,
  })
  expect(chosenVehicle()).toMatchObject({ vehicleId: row[0], axles: [] })
})

test.each(['the server refuses it', 'pending_newvehicles', 'cache_vehicledata'])(
  'a new vehicle leaves nothing behind when it can not be made: %s',
  async fault => {
    // An earlier choice is made first, so the null expected below proves that entering a vehicle
    // drops it.
    await GetVehicleDataForSelected('10040')
    await control('answers', fault.includes(' ') ? { path: create, status: 400 } : heartbeat)
    // A fault without a space is the name of a table whose inserts are refused. If either insert
    // fails, neither table may keep a row.
    if (!fault.includes(' '))
      await rows(`create trigger refuse before insert on ${fault} begin select raise(abort, 'no'); end`)
    const entered: Entered = { entry, known: null }
    await chooseEntered(entered, entering)
    expect([shown, chosenVehicle(), told]).toEqual([null, null, [texts.warning_notcreated]])
    expect([await made(), await rows('select id from pending_newvehicles')]).toEqual([[], []])
  },
)

test('a new vehicle is made once, though the answer was lost', async () => {
  await rows(`delete from cache_vehicledata where id = 'T1'`)
  const known = {
    path: '/TabletAPI/GetVehicle_ForVrmAndFleetNumber',
    body: { vehicleId: 10_900, vrm: `O'N 9`, make: ' Strand', isTrailer: true, companyId: 3 },
  }
  const calls = async () => (await asked()).filter(({ path }) => path === create).length
  // The request is counted, but its answer is lost, so the vehicle waits under a local id. The
  // upload then looks it up by its names, finds 10900 and takes that id over instead of creating
  // the vehicle again.
  await control('answers', { path: create, status: 0 })
  await chooseEntered({ entry, known: null }, entering)
  await control('answers', known)
  await UploadPendingNewVehicles(async () => true)
  expect([await calls(), told, await made()]).toEqual([1, [], [['10900', 'O%27N 9', ' Strand', 'true', 3, null]]])

  // The page can have ended before it was written.
  await rows(`delete from cache_vehicledata where id = '10900'`)
  // The lookup still answers with 10900, so no further create request is sent. The count is 0
  // because `asked` gives only what came since it was last read.
  await chooseEntered({ entry, known: null }, entering)
  expect([await calls(), shown?.vehicleId]).toEqual([0, '10900'])
})

test('who leaves while a new vehicle is made has chosen none, and finds it later', async () => {
  await control('answers', heartbeat)
  // The flag is checked only after the vehicle has been made. The row therefore exists, as T2
  // beside the prepared T1, but it does not become the choice.
  left = true
  await expect(chooseEntered({ entry, known: null }, entering)).rejects.toThrow(ScreenLeft)
  expect([chosenVehicle(), (await made())[0]![0]]).toEqual([null, 'T2'])
})

test('the later choice holds: a found vehicle, then one that was entered and is known', async () => {
  const found = { id: '10040', vrm: `O'N 40`, fleetnumber: '', fullfleetname: 'Corley [CO]' }
  await SelectCompanyVehicle(found as never, show)
  expect([shown?.axles?.length, chosenVehicle()?.vehicleId]).toEqual([2, '10040'])
  // A vehicle the fleet already has is shown without axles and not read yet, so the chosen vehicle
  // is null until the change is accepted.
  await chooseEntered({ entry: { ...entry, vrm: '', fleetNumber: 'F1' }, known: '10000' }, entering)
  expect([shown, chosenVehicle()]).toEqual([
    { vehicleId: '10000', vrm: '', fleetNumber: 'F1', fleetName: 'Corley', isNew: false },
    null,
  ])
})
