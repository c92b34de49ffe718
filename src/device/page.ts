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

/** The one screen that is shown. Opening it again is a new visit. */
export const page = shallowRef<{ screen: ScreenName; visit: number }>({ screen: 'index', visit: 0 })

/** A page that ends now leaves this screen open to the next page of the session. */
export function leavesOpen(screen: ScreenName) {
  session.set('openScreen', screen)
  session.set('openVersion', build.CURRENT_VERSION)
}

/** What the page before has left open for who is signed in. Another version may need what that one has not put into the session. */
export function leftOpen(): ScreenName | null {
  const screen = session.get('openScreen') as ScreenName | null
  const isKnown = session.get('sessiontoken') !== null && session.get('openVersion') === build.CURRENT_VERSION
  return isKnown && screen !== 'index' ? screen : null
}

export function openPage(screen: ScreenName) {
  leavesOpen(screen)
  page.value = { screen, visit: page.value.visit + 1 }
}
