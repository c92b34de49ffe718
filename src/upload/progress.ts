import { shallowReactive } from 'vue'

/** What the fitter sees of an upload: whether it runs, which item of how many it is sending, and how many are done. */
export const uploadProgress = shallowReactive({ shows: false, item: 0, items: 0, done: 0 })
