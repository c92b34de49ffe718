import { ref } from 'vue'
import { session } from '@/device/stores'

const tapsToUnlock = 7

/** Shows the developer's tools after some taps, until the sign-in screen opens again. */
export function useDeveloperMode(isOpen = session.get('developermode') === 'true') {
  const isDeveloper = ref(isOpen)
  let taps = 0

  function tap() {
    if (++taps !== tapsToUnlock) return
    session.set('developermode', 'true')
    isDeveloper.value = true
  }
  return { isDeveloper, tap }
}
