import { shallowRef } from 'vue'
import { build } from './build'
import { session } from './stores'

/**
 * All screens by name. True where the fitter works at a job: uploads and reloads treat these screens in their own way.
 */
const isForJob = {
  casingmanagement: false,
  changevehicle: false,
  completedjobs: false,
  databaseeditor: false,
  fleetaudithome: false,
  fleetauditmain: false,
  fleetauditsignatures: false,
  home: false,
  index: false,
  'job-main': true,
  'job-photos': true,
  'job-signatures': true,
  jobsonhold: false,
  jobstodo: false,
  newjob: false,
  newsupplyonly: false,
  quickinspect: true,
  reassignpositions: true,
  schema: true,
  settings: false,
  stockmanagement: false,
  supplyonly: true,
  tyrereport: true,
  viewlogs: false,
  wheelposition: true,
}

export type ScreenName = keyof typeof isForJob

export const jobScreens = (Object.keys(isForJob) as ScreenName[]).filter(screen => isForJob[screen])

/** The screen that is shown. Each opening counts as a new visit, even of the same screen. */
export const page = shallowRef<{ screen: ScreenName; visit: number }>({ screen: 'index', visit: 0 })

/** Remembers the open screen, so that a reload can come back to it. */
export function rememberOpenScreen(screen: ScreenName) {
  session.set('openScreen', screen)
  session.set('openVersion', build.CURRENT_VERSION)
}

/**
 * Gives the screen that was open before a reload. Null where the app has another version number since: the new version
 * may need more in the session than the old one has put there. Updates that keep the number let the fitter go on, since
 * he could not sign in without a signal.
 */
export function screenBeforeReload(): ScreenName | null {
  const screen = session.get('openScreen') as ScreenName | null
  const isSignedIn = session.get('sessiontoken') !== null
  const isSameVersion = session.get('openVersion') === build.CURRENT_VERSION
  return isSignedIn && isSameVersion && screen !== 'index' ? screen : null
}

export function openPage(screen: ScreenName) {
  rememberOpenScreen(screen)
  page.value = { screen, visit: page.value.visit + 1 }
}
