import { ref } from 'vue'

const doubleTap = 400
/** From the middle of a gloved finger. */
const reach = 48

/** The second of two quick taps was meant for what stood there before: what comes or ends under a finger rests first. */
export function useRest() {
  const resting = ref(false)
  function rest() {
    resting.value = true
    setTimeout(() => (resting.value = false), doubleTap)
  }
  return { resting, rest }
}

let pressed: PointerEvent | null = null
const follow = (event: PointerEvent) => void (pressed = event)

/** From here on it is known where the finger is. */
export const followFinger = () => addEventListener('pointerdown', follow, { capture: true })

/** What has closed under the finger leaves its place at rest; all else can be pressed at once. */
export function restUnderFinger() {
  if (!(pressed?.target as Element | undefined)?.closest('.q-dialog, .q-menu, dialog')) return
  const cover = document.createElement('div')
  cover.className = 'cover'
  const { clientX, clientY } = pressed!
  Object.assign(cover.style, { left: `${clientX - reach}px`, top: `${clientY - reach}px`, width: `${2 * reach}px`, height: `${2 * reach}px` })
  // Neither does the focus go, nor does a tap end on what lies below.
  cover.onmousedown = cover.ontouchstart = (event: Event) => event.preventDefault()
  document.body.append(cover)
  setTimeout(() => cover.remove(), doubleTap)
}
