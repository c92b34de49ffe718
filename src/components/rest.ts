import { ref } from 'vue'

const doubleTap = 400

/** The second of two quick taps was meant for what stood there before: what comes or ends under a finger rests first. */
export function useRest() {
  const resting = ref(false)
  function rest() {
    resting.value = true
    setTimeout(() => (resting.value = false), doubleTap)
  }
  return { resting, rest }
}
