import { shallowRef } from 'vue'

/** Those that stand. The ways to others are shown, and open with the name in this list. */
export const screenNames = [
  'changevehicle',
  'completedjobs',
  'databaseeditor',
  'home',
  'index',
  'job-main',
  'job-photos',
  'job-signatures',
  'jobsonhold',
  'jobstodo',
  'newjob',
  'newsupplyonly',
  'quickinspect',
  'reassignpositions',
  'schema',
  'settings',
  'tyrereport',
  'viewlogs',
  'wheelposition',
] as const

export type ScreenName = (typeof screenNames)[number]

export const stands = (screen: string): screen is ScreenName => (screenNames as readonly string[]).includes(screen)

/** The one screen that is shown. Opening it again is a new visit. */
export const page = shallowRef<{ screen: ScreenName; visit: number }>({ screen: 'index', visit: 0 })

export function openPage(screen: ScreenName) {
  page.value = { screen, visit: page.value.visit + 1 }
}
