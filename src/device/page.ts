import { shallowRef } from 'vue'
import { build } from './build'
import { session } from './stores'

export type ScreenName =
  | 'casingmanagement'
  | 'changevehicle'
  | 'completedjobs'
  | 'databaseeditor'
  | 'fleetaudithome'
  | 'fleetauditmain'
  | 'fleetauditsignatures'
  | 'home'
  | 'index'
  | 'job-main'
  | 'job-photos'
  | 'job-signatures'
  | 'jobsonhold'
  | 'jobstodo'
  | 'newjob'
  | 'newsupplyonly'
  | 'quickinspect'
  | 'reassignpositions'
  | 'schema'
  | 'settings'
  | 'stockmanagement'
  | 'supplyonly'
  | 'tyrereport'
  | 'viewlogs'
  | 'wheelposition'

/** The screen that is shown. Each opening counts as a new visit, even of the same screen. */
export const page = shallowRef<{ screen: ScreenName; visit: number }>({ screen: 'index', visit: 0 })

/** Remembers the open screen, so that a reload can come back to it. */
export function leavesOpen(screen: ScreenName) {
  session.set('openScreen', screen)
  session.set('openVersion', build.CURRENT_VERSION)
}

/**
 * Gives the screen that was open before a reload. Null after an update of the app: the new version may need more in the
 * session than the old one has put there.
 */
export function leftOpen(): ScreenName | null {
  const screen = session.get('openScreen') as ScreenName | null
  const isKnown = session.get('sessiontoken') !== null && session.get('openVersion') === build.CURRENT_VERSION
  return isKnown && screen !== 'index' ? screen : null
}

export function openPage(screen: ScreenName) {
  leavesOpen(screen)
  page.value = { screen, visit: page.value.visit + 1 }
}
