import { onScopeDispose } from 'vue'
import { followFinger, isFingerOver, restUnderFinger } from './rest'

/** What Back does in each layer over the screen (dialogs, lists, the camera). The topmost layer comes last. */
const layers: (() => void)[] = []

export const topmostLayer = () => layers.at(-1)

/**
 * Makes a component a layer over the screen from `open` to `close`, or until the component is gone. Back then runs
 * `back`.
 */
export function useLayer(back: () => void) {
  function close() {
    const place = layers.indexOf(back)
    if (place < 0) return
    layers.splice(place, 1)
    if (isFingerOver()) restUnderFinger()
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
