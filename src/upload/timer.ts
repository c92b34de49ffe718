import { jobScreens, page } from '@/device/page'
import { device, session } from '@/device/stores'
import { GetTabletSetting } from '@/database/settings'
import { SignalKorvel } from '@/server/account'
import { nullIfFailed } from '@/server/failures'
import { duringUpload, logUploadFault, UploadCachedData, uploadInProgress } from './run'
import { sendPhotosOnPause } from './snapshots'

const UPLOAD_TIMERTICK = 1000
const NEWUPLOAD_SIGNALTIMER = 8000
const torqueWrenchLifetime = 12 * 60 * 60 * 1000

type Every = (milliseconds: number, task: () => Promise<unknown>) => void

/** On these screens uploads could disturb the work, so they run there only if a setting allows it. */
const quietScreens: readonly string[] = [...jobScreens, 'fleetauditsignatures']

export const CheckIfAutoUploadAllowed = async (screen: string): Promise<boolean> =>
  !quietScreens.includes(screen) || (await GetTabletSetting('allowuploadwhilejobinprogress')) === 'true'

/**
 * For an upload that the fitter has asked for. He can leave the screen while it runs. It ends when he signs out, or
 * opens a screen under which no uploads are allowed.
 */
export const mayRequestedUploadGoOn = async () =>
  session.get('sessiontoken') !== null && CheckIfAutoUploadAllowed(page.value.screen)

/** Tells whether uploads may run under the open screen. Null while that is not known yet. */
let mayUpload: boolean | null = false
/** The timer of the open screen, if it has one. */
let currentTimer: Every | null = null
let countdown = NEWUPLOAD_SIGNALTIMER
let isPaused = false
let afterRun = async () => {}

/**
 * Call it when a screen opens. A running upload finishes its item, and then waits until it is known whether it may go
 * on under the new screen.
 */
export function awaitNextScreen() {
  mayUpload = null
  currentTimer = null
  afterRun = async () => {}
  sendPhotosOnPause(true)
}

/** Call it when the screen has opened. If it has started no timer, no upload runs under it. */
export function stopUploadsWithoutTimer() {
  if (!currentTimer) mayUpload = false
}

async function mayGoOn(): Promise<boolean> {
  while (mayUpload === null) await new Promise(again => setTimeout(again, 50))
  return mayUpload
}

export const PauseUploadTimer = () => void (isPaused = true)
export const ResumeUploadTimer = () => void (isPaused = false)

function forgetTorqueWrenchNumber() {
  const entered = device.get('setting_torquewrenchnumber_timestamp')
  if (entered === null || Date.now() < Number(entered) + torqueWrenchLifetime) return
  device.remove('setting_torquewrenchnumber')
  device.remove('setting_torquewrenchnumber_timestamp')
}

async function tick() {
  forgetTorqueWrenchNumber()
  if (uploadInProgress() || isPaused) return
  countdown -= UPLOAD_TIMERTICK
  if (countdown > 0) return
  countdown = NEWUPLOAD_SIGNALTIMER
  void duringUpload(async () => {
    await UploadCachedData(mayGoOn)
    await afterRun()
  }).catch(logUploadFault)
}

/** Ignores screens that were left in the meantime. */
function setMayUpload(every: Every, mayRun: boolean) {
  if (currentTimer === every) mayUpload = mayRun
}

async function startTimer(every: Every, screen: string) {
  const mayRun = await CheckIfAutoUploadAllowed(screen)
  setMayUpload(every, mayRun)
  if (!mayRun) return
  const sendsPhotos = (await GetTabletSetting('sendphotosonpause')) === 'true'
  if (currentTimer === every) sendPhotosOnPause(sendsPhotos)
  await nullIfFailed(SignalKorvel())
  every(UPLOAD_TIMERTICK, tick)
}

/**
 * Lets uploads run under the screen until it is left. It resolves as soon as the settings are read; the rest of the
 * start goes on in the background.
 */
export async function StartBackgroundUploadTimer(every: Every, screen: string, after = async () => {}) {
  currentTimer = every
  isPaused = false
  countdown = NEWUPLOAD_SIGNALTIMER
  afterRun = after
  const isWanted = (await GetTabletSetting('backgroundupload').catch(() => null)) === 'true'
  if (!isWanted) return setMayUpload(every, false)
  void startTimer(every, screen).catch(() => setMayUpload(every, false))
}
