import { shallowReactive } from 'vue'

/** What the fitter sees of an upload: that it works, which item of how many is in hand, and how many it has handled. */
export const uploadProgress = shallowReactive({ shows: false, item: 0, items: 0, done: 0 })
