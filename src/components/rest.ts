import { ref } from 'vue'

const doubleTap = 400
/** From the middle of a gloved finger. */
const reach = 48

/**
 * The second of two quick taps was meant for what stood there before: what comes or ends under a finger rests first.
 */
export function useRest() {
  const resting = ref(false)
  function rest() {
    resting.value = true
    setTimeout(() => (resting.value = false), doubleTap)
  }
  return { resting, rest }
}

const finger = { x: 0, y: 0, isOver: false }

function follow({ clientX: x, clientY: y, target }: PointerEvent) {
  Object.assign(finger, { x, y, isOver: (target as Element).closest('.q-dialog, .q-menu, dialog') !== null })
}

/** From here on it is known where the finger is, and whether on something over the screen. */
export const followFinger = () => addEventListener('pointerdown', follow, { capture: true })

/** What has closed under the finger leaves its place at rest; all else can be pressed at once. */
export function restUnderFinger() {
  if (!finger.isOver) return
  const cover = document.createElement('div')
  cover.className = 'cover'
  Object.assign(cover.style, {
    left: `${finger.x - reach}px`,
    top: `${finger.y - reach}px`,
    width: `${2 * reach}px`,
    height: `${2 * reach}px`,
  })
  // Neither does the focus go, nor does a tap end on what lies below.
  cover.onmousedown = cover.ontouchstart = (event: Event) => event.preventDefault()
  document.body.append(cover)
  setTimeout(() => cover.remove(), doubleTap)
}
