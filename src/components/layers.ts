import { onScopeDispose } from 'vue'
import { followFinger, restUnderFinger } from './rest'

/** What lies over the screen, dialogs, lists and the camera: what Back does there, the topmost last. */
const layers: (() => void)[] = []

export const topmost = () => layers.at(-1)

/** For what comes over the screen and goes again, with its component at the latest. */
export function useLayer(back: () => void) {
  function close() {
    const place = layers.indexOf(back)
    if (place < 0) return
    layers.splice(place, 1)
    restUnderFinger()
  }
  onScopeDispose(close)
  return {
    open() {
      followFinger()
      if (!layers.includes(back)) layers.push(back)
    },
    close,
  }
}
