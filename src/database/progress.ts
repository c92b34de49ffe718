import { shallowRef } from 'vue'

/** How far a long write or download has come. The sign-in screen shows it. */
export const progress = shallowRef('')
