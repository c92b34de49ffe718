import { shallowRef } from 'vue'

/** What the sign-in screen shows of a long download or write. */
export const progress = shallowRef('')
