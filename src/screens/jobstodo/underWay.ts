import { reactive } from 'vue'

/** The jobs that are accepted or rejected now, while the fitter goes on: he can have left the list, and be back. */
export const underWay = reactive(new Set<string>())
