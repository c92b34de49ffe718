/*
 * Drives the whole sign-in against a simulated back office and the device's database. A test
 * prepares server answers and rows, signs in with a scripted screen, and then compares the stored
 * rows, the settings, the requested paths and the texts that were told. `screen` and `said` are
 * shared: person() makes a new screen and empties `said`, so replacing the screen also forgets
 * earlier messages. Many tests sign in more than once, since the first sign-in downloads
 * everything and later ones take the refresh path. Reading the requests also clears their record,
 * so tests do it just before the sign-in that they examine.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { answers, asked, control, useBackOffice } from '~test/backOffice'
import { rows, useCreated } from '~test/database'
import { prompts } from '@/device/prompts'
import { device, session } from '@/device/stores'
import { schema } from '@/database/schema/schema'
import { CallFailed } from '@/server/failures'
import { userIdOf } from './afterLogin'
import { refusalOf, UserSignIn } from './signIn'
import type { SignInScreen } from './signInScreen'
import { signInTexts } from './texts'

const texts = signInTexts.english
let said: string[]
let screen: SignInScreen

/** A person who answers each question as the test has it. */
function person(answers: { refreshVehicles?: boolean; download?: boolean; van?: string } = {}): SignInScreen {
  said = []
  const hear = (text: string) => void said.push(text)
  // The registration is read once, here. A test that needs a held van has to set currentVehicleReg
  // before it calls person().
  return {
    texts,
    registration: device.get('currentVehicleReg'),
    warn: hear,
    alert: async text => hear(text),
    askForVan: async () => (hear('Which van?'), answers.van ?? ''),
    // This question leaves no trace in `said`, so an empty `said` does not prove that it was not
    // asked.
    askToRefreshVehicles: async () => answers.refreshVehicles ?? false,
    // The numbers follow the key order of the counts, so reordering those keys changes the
    // expected 'New: …' texts.
    offer: async counts => (hear(`New: ${Object.values(counts).join(' ')}`), answers.download ?? false),
  }
}

beforeEach(async () => {
  // The same 30 comes back below as the expected number of rows in cache_vehicledata.
  useBackOffice(30)
  // The long lists are tried elsewhere.
  await answers('/KorvelAPI/GetUpdatedAndNewTyreProducts', [
    { Id: 1, b: 1, p: 1, s: 1, l: '150', v: 'L', r: false, o: false, Ipc: null },
  ])
  await answers('/TabletAPI/GetBulkTyrePatterns', {
    Data: [{ id: 1, pattern: 'Haul', pattern_Short: null, tireBrandId: 1 }],
  })
  screen = person()
})

/**
 * `screen` is looked up at each call, so a test can replace it between two sign-ins.
 */
const signIn = (username = 'sam.hartley') => UserSignIn(username, 'tyres', screen)
const paths = async () => (await asked()).map(({ path }) => path)

// The rows pin the order of the checks in refusalOf. A 401 is decided before the body matters, so
// even an HTML page gives the text about the password, while a 403 or 409 with HTML counts as no
// connection. The serial 'D$&7' would be garbled by a plain replacement string, where `$&` inserts
// the matched text. A 418 yields an empty refusal.
test.each([
  [401, '', { warning: 'Invalid username or password.' }],
  [402, '', { warning: 'This account is not active.' }],
  [403, '"UNSUPPORTED version"', { warning: 'UNSUPPORTED version' }],
  [403, 'D$&7', { warning: 'This account is currently locked to another device (Serial: D$&7).' }],
  [409, 'D7', { alert: expect.stringMatching(/^Your account is locked .*\n\n.*\(Serial: D7\)/) as string }],
  [0, '', { warning: 'Unable to connect to server!' }],
  [500, '', { warning: 'Internal Server Error. Code 500' }],
  [502, '', { warning: 'Unable to connect to server!' }],
  [504, '', { warning: 'Unable to connect to server!' }],
  [403, '<html>', { warning: 'Unable to connect to server!' }],
  [409, ' <html>', { warning: 'Unable to connect to server!' }],
  [401, '<html>', { warning: 'Invalid username or password.' }],
  [418, '', {}],
  [200, '<html>', { warning: 'Unable to connect to server!' }],
])('a login refused with %i %s', (status, responseText, shown) => {
  // Status 200 covers a reply that arrived but could not be parsed, hence the other kind.
  expect(
    refusalOf(
      new CallFailed({ kind: status === 200 ? 'parsererror' : 'error', status, statusText: '', responseText }),
      texts,
    ),
  ).toEqual(shown)
})

const token = (payload: object) => `a.${btoa(JSON.stringify(payload))}.c`

// The text '>>>???' starts at the seventh byte of the JSON, so it encodes to 'Pj4+Pz8/' and brings
// in both characters that the URL alphabet replaces. The 25 bytes also need two padding signs,
// which are stripped. The id '0012' has to come out as the number 12.
test('the user of a token, whatever its base64 looks like', () => {
  expect([
    userIdOf(token({ userId: '0012' })),
    userIdOf(token({ n: '>>>???', userId: 7 }).replace(/=/g, '').replaceAll('+', '-').replaceAll('/', '_')),
  ]).toEqual([12, 7])
  // Too few parts, invalid base64, a missing id and an id that is no number all have to throw, so
  // that no NaN passes for a user.
  for (const unreadable of ['', 'abc', 'a.%.c', token({}), token({ userId: 'x' })])
    expect(() => userIdOf(unreadable)).toThrow()
})

test('a session holds who signed in, and nothing of who did before', async () => {
  session.set('username', 'Ann Birch')
  session.set('usercompanyid', '9')
  device.set('vehicleCheckStart', 'false')
  await answers('/TabletAPI/GetCompanySettings', { ShowQuestions_Start: true, DefaultVehicleTypeId: 1 })
  await control('answers', { path: '/TabletAPI/GetUserDetails_WithToken', status: 500, times: 1 })
  await UserSignIn(` Sam.Hartley"`, 'tyres', screen).catch(() => {})
  await signIn('SAM.hartley')
  // The sign-in just before is not caught, so it went through, yet it left no name. The values of
  // the earlier person must be gone by then, not merely overwritten when new ones arrive.
  expect([session.get('username'), session.get('usercompanyid')]).toEqual([null, null])
  await signIn()
  expect([session.get('username'), session.get('usercompanyid'), device.get('userid')]).toEqual([
    'Sam Hartley',
    '3',
    '1',
  ])
  // The company's setting lands in show_vehiclecheck_start, while the device's own
  // vehicleCheckStart keeps its 'false'. The cast only satisfies the type of get.
  expect(
    ['show_vehiclecheck_start', 'vehicleCheckStart', 'DefaultVehicleType'].map(key => device.get(key as 'userid')),
  ).toEqual(['true', 'false', '1'])
  // These rows are in the database, not in the session: refuseOtherUser reads lastlogin_username
  // to find out whose data is waiting.
  expect(
    await rows(`select value from tabletdetails where id in ('lastlogin_userid', 'lastlogin_username') order by id`),
  ).toEqual([['1'], ['sam.hartley']])
})

test('a user without a last name goes by the first', async () => {
  await answers('/TabletAPI/GetUserDetails_WithToken', { FirstName: 'Sam', LastName: null, CompanyId: 3 })
  await signIn()
  expect(session.get('username')).toBe('Sam')
})

test("without the company's settings nobody is signed in", async () => {
  await control('answers', { path: '/TabletAPI/GetCompanySettings', status: 500 })
  await expect(signIn()).rejects.toMatchObject({ shown: false })
})

test('what waits for upload keeps others out, before the server is asked', async () => {
  // The stored name is encoded, so the message shows whether it was decoded. Its `$&` shows that
  // the name is inserted literally.
  await rows(`insert into tabletdetails values ('lastlogin_username', 'Pat O%27Keefe$&')`)
  await rows(`insert into uploadqueue (holdinqueue) values ('true')`)
  await expect(signIn()).rejects.toMatchObject({ shown: true })
  expect(said).toEqual([
    "User 'Pat O'Keefe$&' has data pending upload on this device.\n\nPlease login as this user to upload this data.",
  ])
  // refuseOtherUser runs before logIn, so not even the login request may have gone out.
  expect(await paths()).toEqual([])
  // Case and outer spaces do not count when names are compared. This attempt passes that check and
  // is turned away by the login instead, which the single request below proves.
  await expect(signIn(" pat o'keefe$& ")).rejects.toMatchObject({ shown: true })
  expect(await paths()).toEqual(['/TabletAPI/KorvelTabletLogin_WithLocking'])
})

// Without a lastlogin_username row the last user is an empty string, and refuseOtherUser returns
// before it compares names.
test('work of nobody known keeps nobody out', async () => {
  await rows(`insert into uploadqueue (holdinqueue) values ('true')`)
  await signIn()
  expect(said).toEqual([])
})

/** What the device holds of the server's data. */
async function held() {
  // Takes the tables from the schema, so a new cache table is compared without a change here.
  // cache_lastupdated is left out because it is examined by name below.
  const tables = Object.entries(schema).filter(([name]) => /^cache_(?!lastupdated)|^jobs$|^workitems$/.test(name))
  const counts = await Promise.all(
    tables.map(async ([name]) => [name, (await rows(`select count(*) from ${name}`))[0]![0]]),
  )
  // Only the names are kept: the dates themselves differ between two downloads and would spoil the
  // comparison.
  const dated = await rows('select name from cache_lastupdated where lastupdated > 0 order by name')
  return {
    counts: Object.fromEntries(counts) as Record<string, number>,
    dated,
    complete: await rows(`select value from tabletdetails where id = 'initialdatacachecomplete'`),
  }
}

// One undisturbed sign-in supplies the paths and the expected contents. Then each path fails once
// on a fresh database, and a second sign-in has to fill whatever the first one missed.
test('whichever call fails in the first download, the next sign-in ends with all of it', async () => {
  await signIn()
  const asks = new Set(await paths())
  const whole = await held()
  expect(whole.complete).toEqual([['true']])
  // Guards the comparisons below, which would also succeed if both sides were nearly empty.
  expect(Object.entries(whole.counts).filter(([, count]) => count).length).toBeGreaterThan(25)
  const optional: string[] = []
  for (const path of asks) {
    if (/Login|UserDetails|Heartbeat/.test(path)) continue
    useCreated()
    await control('answers', { path, status: 500, times: 1 })
    // Either outcome is accepted here. Paths whose failure still lets the sign-in finish are
    // collected and checked at the end.
    const ended = await signIn().then(
      () => true,
      () => false,
    )
    if (ended) optional.push(path.split('/').at(-1)!)
    await signIn()
    const again = await held()
    // Paused audits that were missed are fetched by their own screen.
    if (/FleetAudit|JobDetails|GetVehicleDetails|LoadFleetDetails/.test(path)) continue
    // The path is part of the comparison so that a mismatch names the call that caused it.
    expect([path, again]).toEqual([path, whole])
  }
  // Making a step optional or mandatory changes this list. NotifyDataDownloadComplete belongs to
  // it because firstDownload catches its failure after the completion flag has been written.
  expect(optional.sort()).toEqual([
    'GetAllFleetAuditJobs_COUNT',
    'GetAllFleetAuditJobs_ForFitter',
    'GetCompanyBrandFavourites',
    'GetCompanySizeFavourites',
    'GetExpiredAndDeactivatedPolicyData',
    'GetJobDetails_ForJobId',
    'GetKorvelDamageReasons',
    'GetKorvelRepairTypes',
    'GetKorvelSiteConditions',
    'GetKorvelTyreConditions',
    'GetKorvelWorkPriorities',
    'GetVehicleDetails',
    'NotifyDataDownloadComplete',
  ])
})

test.each([
  ['cache_locations', [texts.warning_failedtocachedata]],
  ['cache_companydata', [texts.warning_failedtocachedata]],
  ['cache_siteconditions', []],
])('a first download that can not write %s says %j, and no text of the log', async (table, told) => {
  // The trigger aborts each insert into this one table. For cache_siteconditions, whose call is
  // among the optional ones above, the failure is passed over and nothing is told.
  await rows(`create trigger full before insert on ${table} begin select raise(abort, 'full'); end`)
  // Turns a rejection into a value; it is undefined when the sign-in succeeds.
  const failure = await signIn().catch((error: unknown) => error)
  expect([said, prompts]).toEqual([told, []])
  if (told.length) expect(failure).toMatchObject({ shown: true })
})

/** From now on a gateway takes a single call at a time, and answers the others with this status. */
function takeOneCall(status: number) {
  // The wrapper needs the earlier fetch from before the stub, or it would call itself.
  const { fetch } = globalThis
  let isTaken = false
  vi.stubGlobal('fetch', async (...call: Parameters<typeof fetch>) => {
    if (isTaken) return new Response('Too many', { status })
    isTaken = true
    try {
      // The await matters: without it `finally` would run as soon as the call had started, and the
      // gateway would be free again too early.
      return await fetch(...call)
    } finally {
      isTaken = false
    }
  })
}

test.each([429, 503])(
  'a gateway that takes one call at a time, with %i for others, keeps no list back',
  async status => {
    await signIn()
    const whole = await held()
    useCreated()
    // Stays in force for the sign-ins that follow, so the first download and the later refresh
    // both meet it.
    takeOneCall(status)
    await signIn()
    expect(await held()).toEqual(whole)

    // With these tables emptied, a list that the refresh fails to get shows up as missing, instead
    // of being hidden by its stored copy.
    for (const table of ['locations', 'jobtypes', 'repairtypes']) await rows(`delete from cache_${table}`)
    await newSizes()
    await signIn()
    expect(await held()).toEqual(whole)
    expect(said).toEqual(['New: 0 0 2 0 0 0 0 0 0 0'])
  },
)

test('a later sign-in replaces the short lists, passes over what fails and leaves what it could not get', async () => {
  await signIn()
  await asked()
  // A row that the server does not have. The counts taken below include it, so a replaced list
  // ends with one row less.
  await rows(`insert into cache_siteconditions values (99, 'Gone')`)
  await control('answers', { path: '/KorvelAPI/GetRiskAssessmentQuestions', status: 500 })
  await control('answers', { path: '/KorvelAPI/GetAllAccessibleFleetLocations', status: 0 })
  const { counts } = await held()
  await signIn()
  const { counts: later } = await held()
  expect(later).toEqual({ ...counts, cache_siteconditions: counts.cache_siteconditions! - 1 })
  // person() declines the refresh of the vehicles by default, so none of their chunks may be
  // requested.
  expect(await paths()).not.toContain('/TabletAPI/CacheVehicleData_Chunk')
  expect(said).toEqual([])
})

test('what waits for upload is not called synced by the next sign-in', async () => {
  const synced = async () => (await rows(`select value from tabletdetails where id = 'syncstatus_synced'`)).flat()
  await signIn()
  expect(await synced()).toEqual(['true'])
  // Even an entry that is not held in the queue counts as waiting. The same user signs in again,
  // so refuseOtherUser lets him through and refresh records the new status.
  await rows(`insert into uploadqueue (type, holdinqueue) values ('fitterStatus', 'false')`)
  await signIn()
  expect(await synced()).toEqual(['false'])
})

test('a list that comes without a value leaves the stored one, the log is told, and the sign-in goes on', async () => {
  device.set('currentVehicleReg', 'VN12ABC')
  screen = person()
  await signIn('ida.brook')
  await asked()
  // The first sign-in filled the device; this one shows which paths a later sign-in asks for.
  // Those that are no plain lists are filtered out below.
  await signIn('ida.brook')
  const lists = (await paths()).filter(
    path => !/Login|Heartbeat|UserDetails|Settings|Count$|AfterProvidedDateTime|Expired|MyCompany/.test(path),
  )
  const { counts } = await held()
  for (const path of lists) await answers(path, null)
  // Leaves in the log only what the next sign-in writes, since its entries are counted.
  await rows('delete from log')
  await signIn('ida.brook')
  expect((await held()).counts).toEqual(counts)
  // The questions of the risk assessment and their job types are one step.
  expect(await rows(`select location from log where description like '%no list%'`)).toHaveLength(lists.length - 1)
  expect(said).toEqual([])
})

test('lists without a count are asked for all the same', async () => {
  await answers('/TabletAPI/GetAllVehicles_ForUserId_Count', null)
  await answers('/KorvelAPI/GetRiskAssessmentQuestions', null)
  await signIn()
  const { counts, complete } = await held()
  // The vehicles arrive although their count is null. The questions stay at 0, but a missing list
  // does not end a first download, so it is still marked complete.
  expect([counts.cache_vehicledata, counts.cache_riskassessmentquestions, complete]).toEqual([30, 0, [['true']]])
})

test('vehicles are fetched again when the person wants it, and axles only with them', async () => {
  await signIn()
  const { counts } = await held()
  // Marks the stored rows, so that a replaced list can be told from a kept one even when the
  // counts are equal.
  await rows(`update cache_vehicledata set make = 'Old'`)
  screen = person({ refreshVehicles: true })
  await control('answers', { path: '/TabletAPI/CacheVehicleData_Chunk', status: 500, times: 1 })
  await signIn()
  expect((await held()).counts).toEqual(counts)
  expect(await rows(`select count(*) from cache_vehicledata where make = 'Old'`)).toEqual([[30]])
  // The person is told, but the sign-in has gone on. splice(0) also empties `said`, so the next
  // check sees only newer texts.
  expect(said.splice(0)).toEqual([texts.warning_failedtocachedata])
  await signIn()
  expect(said).toEqual([])
  expect((await held()).counts).toEqual(counts)
  expect(await rows(`select count(*) from cache_vehicledata where make = 'Old'`)).toEqual([[0]])
})

/**
 * Changes the count alone, not the list. The tests above can call it because their bodies run
 * after the module has loaded.
 */
const newSizes = () => answers('/TabletAPI/GetBulkTyreSizes_Count', 2)

test('new vehicles alone are not offered; other new data is, and the server is told the answer', async () => {
  await signIn()
  // The device holds 30 vehicles, but refresh sets their number to 0 before it looks for new data,
  // so nothing is offered.
  await answers('/TabletAPI/GetAllVehicles_ForUserId_Count', 40)
  await signIn()
  expect(said).toEqual([])
  await newSizes()
  await answers('/TabletAPI/GetBulkTyreSizes', { Data: [{ id: 9001, size: 'New', sizeKey_2: null }] })
  await asked()
  await signIn()
  expect(said).toEqual(['New: 0 0 2 0 0 0 0 0 0 0'])
  expect((await paths()).slice(-1)).toEqual(['/TabletAPI/NotifyDataDownloadDeclined'])
  screen = person({ download: true })
  await signIn()
  expect(await rows('select size from cache_tyresizedata where id = 9001')).toEqual([['New']])
  // Only the tail is examined, since the refresh earlier in the same sign-in requests short lists
  // too. An accepted download runs downloadOrder without repeating them.
  const after = (await paths()).slice(-12)
  expect(after.at(-1)).toBe('/TabletAPI/NotifyDataDownloadComplete')
  expect(after).not.toContain('/TabletAPI/GetRejectionTypes')
})

test('new data that can not be downloaded is told once, and the sign-in ends', async () => {
  await signIn()
  await newSizes()
  await control('answers', { path: '/TabletAPI/GetBulkTyreSizes', status: 500 })
  screen = person({ download: true })
  await expect(signIn()).rejects.toMatchObject({ shown: true })
  // The first text is the offer. Exactly one warning may follow, because CacheData ends the
  // sign-in with an error that already counts as shown.
  expect(said.slice(1)).toEqual([texts.warning_failedtocachedata])
})

test('with a count that fails the first sign-in ends, and a later one goes on without new data', async () => {
  await control('answers', { path: '/KorvelAPI/GetUpdatedAndNewTyreProductCount', status: 500, times: 1 })
  await expect(signIn()).rejects.toMatchObject({ shown: false })
  expect((await held()).dated).toEqual([])
  await signIn()
  await newSizes()
  // One failing count discards them all: refresh falls back to noCounts, so even the 2 new sizes
  // are not offered.
  await control('answers', { path: '/TabletAPI/LoadFleets_Count', status: 500 })
  await signIn()
  expect(said).toEqual([])
})

// One silent list is passed over. With two, runSteps reaches its limit and rejects, and refresh
// then skips the counts, LoadFleets_Count among them. The sign-in resolves in both cases.
test.each([
  [['/TabletAPI/CacheKorvelQuestions'], 'goes on'],
  [['/TabletAPI/CacheKorvelQuestions', '/TabletAPI/GetRejectionTypes'], 'asks no more'],
])('where %j get no answer, a later sign-in waits a minute and %s', async (silent, outcome) => {
  await signIn('kim.ashby')
  await asked()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  for (const path of silent) await control('answers', { path, delay: 10_000_000 })
  // Not awaited yet: it cannot finish before the clock is moved on below.
  const done = signIn('kim.ashby')
  const requests = () => control<{ path: string }[]>('requests')
  // The last of the lists that are fetched at once.
  await vi.waitFor(async () => expect((await requests()).at(-1)?.path).toBe('/Korvelapi/GetKorvelRepairTypes'))
  // One minute is enough for both silent lists, as they wait at the same time.
  await vi.advanceTimersByTimeAsync(60_000)
  await done
  vi.useRealTimers()
  expect((await paths()).includes('/TabletAPI/LoadFleets_Count')).toBe(outcome === 'goes on')
})

test('a withdrawn fleet stays as long as a job on the device needs it, and is offered again', async () => {
  await signIn()
  // This job refers to fleet 100 only, so fleet 101 can be removed at once.
  await rows(`insert into jobs (id, status, fleetid) values ('x', 9, 100)`)
  await answers('/TabletAPI/LoadDeactiveFleets_Count', 2)
  await answers('/TabletAPI/LoadDeactiveFleets', [100, 101])
  screen = person({ download: true })
  const date = () => rows(`select lastDeleted from cache_lastupdated where name = 'cache_fleetdata'`)
  const before = await date()
  await signIn()
  expect(await rows('select id from cache_fleetdata where id in (100, 101)')).toEqual([[100]])
  // The date must not move while fleet 100 is still held, or the server would have no reason to
  // name it again.
  expect(await date()).toEqual(before)
  await rows(`update jobs set status = 12 where id = 'x'`)
  await signIn()
  expect(await rows('select id from cache_fleetdata where id in (100, 101)')).toEqual([])
  expect(await date()).not.toEqual(before)
})

/**
 * SQLite returns the comparison as 1 or 0, so [[1]] means more than five rows.
 */
const stock = () => rows('select count(*) > 5 from cache_vehiclestock')

test('the registration of a van is kept once its stock is here, and its stock is fetched once', async () => {
  screen = person({ van: 'VN12ABC' })
  await control('answers', { path: '/LiveStockAPI/GetAllItemsByContainer', status: 500, body: 'No', times: 1 })
  await expect(signIn('ida.brook')).rejects.toMatchObject({ shown: true })
  // The registration is still null, so a van whose stock failed to load is not remembered and the
  // next sign-in can start afresh.
  expect([said, device.get('currentVehicleReg')]).toEqual([['Which van?', expect.stringContaining('No')], null])
  await signIn('ida.brook')
  expect([device.get('currentVehicleReg'), await stock()]).toEqual(['VN12ABC', [[1]]])
  // A second fetch would replace these rows and lose the mark.
  await rows(`update cache_vehiclestock set jobId = 'J1'`)
  await signIn('ida.brook')
  expect(await rows(`select distinct jobId from cache_vehiclestock`)).toEqual([['J1']])
})

// The last column is the registration that the screen keeps. Only a refusal of the van clears it;
// without an answer it stays. The stored registration is 'OLD' in all three cases.
test.each([
  [{ status: 400, body: { Message: 'No such van' } }, 'No such van', null],
  [{ status: 0 }, 'Unable to connect to server!', 'OLD'],
  [{ status: 503, body: 'Away' }, 'Unable to connect to server!', 'OLD'],
])('a held van that the warehouse answers with %j', async (answer, told, held) => {
  device.set('currentVehicleReg', 'OLD')
  screen = person()
  await control('answers', { path: '/LiveStockAPI/LiveStockLogin', ...answer })
  await expect(signIn('ida.brook')).rejects.toMatchObject({ shown: true })
  expect([said, screen.registration, device.get('currentVehicleReg')]).toEqual([[told], held, 'OLD'])
})

test("the warehouse's count is taken over on every road home; without it there is none", async () => {
  device.set('currentVehicleReg', 'VN12ABC')
  screen = person()
  await answers('/LiveStockAPI/GetVehicleTransactionCount', 41)
  await signIn('ida.brook')
  expect(device.get('wmsCurrentTransactionCount')).toBe('41')
  await control('answers', { path: '/LiveStockAPI/GetVehicleTransactionCount', status: 500, body: 'No' })
  // Without new data wasAskedAboutData is false, and `shown` is false too. After newSizes the
  // offer makes it true, and the same failure then counts as shown.
  await expect(signIn('ida.brook')).rejects.toMatchObject({ shown: false })
  await newSizes()
  await expect(signIn('ida.brook')).rejects.toMatchObject({ shown: true })
  expect(said.filter(text => text.startsWith('Error Getting Vehicle Transaction Count. '))).toHaveLength(2)
})

test('without a connection after the login the person is told so', async () => {
  await control('answers', { path: '/TabletAPI/SignalHeartbeat', status: 0 })
  await expect(signIn()).rejects.toMatchObject({ shown: false })
  // Sets the flag by hand, as if the first download had been completed, so the same lost
  // connection gives the other text.
  await rows(`update tabletdetails set value = 'true' where id = 'initialdatacachecomplete'`)
  await expect(signIn()).rejects.toMatchObject({ shown: false })
  expect(said).toEqual([texts.warning_initialdownloadwrongconnection, texts.warning_nonetworkconnection])
})
