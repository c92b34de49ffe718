import { shallowRef } from 'vue'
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
export const rememberOpenScreen = (screen: ScreenName) => session.set('openScreen', screen)

/**
 * Gives the screen that was open before a reload. The app can have a new version since. The fitter goes on all the same,
 * since he could not sign in without a signal: a new version must bear what the session of an older one lacks.
 */
export function screenBeforeReload(): ScreenName | null {
  const screen = session.get('openScreen')
  if (session.get('sessiontoken') === null || screen === null || screen === 'index') return null
  return screen in isForJob ? (screen as ScreenName) : 'home'
}

export function openPage(screen: ScreenName) {
  rememberOpenScreen(screen)
  page.value = { screen, visit: page.value.visit + 1 }
}
