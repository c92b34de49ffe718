import { ref } from 'vue'

const doubleTap = 400
/** How far a gloved finger reaches from its middle. */
const reach = 48

/**
 * Lets something take no taps for a moment after it has appeared or changed under the finger. The second of two quick
 * taps was meant for what stood there before.
 */
export function useRest() {
  const resting = ref(false)
  let end: ReturnType<typeof setTimeout>
  function rest() {
    resting.value = true
    clearTimeout(end)
    end = setTimeout(() => (resting.value = false), doubleTap)
  }
  return { resting, rest }
}

/** The rows of all lists on a screen rest together, because those of one list push down those of the next. */
export const restOfRows = useRest()

const finger = { x: 0, y: 0, isOver: false }

function follow({ clientX: x, clientY: y, target }: PointerEvent) {
  Object.assign(finger, { x, y, isOver: (target as Element).closest('.q-dialog, .q-menu, dialog') !== null })
}

/** Keeps track of the last touch: where it was, and whether on something over the screen. */
export const followFinger = () => addEventListener('pointerdown', follow, { capture: true })

/** Tells whether the last touch was on something over the screen. */
export const isFingerOver = () => finger.isOver

/**
 * Covers the place under the finger when something has closed or moved there, so that it takes no taps for a moment. All
 * else can be pressed at once.
 */
export function restUnderFinger() {
  const cover = document.createElement('div')
  cover.className = 'cover'
  Object.assign(cover.style, {
    left: `${finger.x - reach}px`,
    top: `${finger.y - reach}px`,
    width: `${2 * reach}px`,
    height: `${2 * reach}px`,
  })
  // A tap on the cover must neither take the focus away nor reach what lies below.
  cover.onmousedown = cover.ontouchstart = (event: Event) => event.preventDefault()
  document.body.append(cover)
  setTimeout(() => cover.remove(), doubleTap)
}
