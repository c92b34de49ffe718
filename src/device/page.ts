import { shallowRef } from 'vue'

export type ScreenName = 'changevehicle' | 'home' | 'index' | 'job-main' | 'quickinspect' | 'reassignpositions' | 'schema'

/** The one screen that is shown. Opening it again is a new visit. */
export const page = shallowRef<{ screen: ScreenName; visit: number }>({ screen: 'index', visit: 0 })

export function openPage(screen: ScreenName) {
  page.value = { screen, visit: page.value.visit + 1 }
}
