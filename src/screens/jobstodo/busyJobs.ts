import { reactive } from 'vue'

/**
 * The jobs that are being accepted or rejected. This goes on after the fitter has left the screen, so the set outlives
 * the screen.
 */
export const busyJobs = reactive(new Set<string>())
