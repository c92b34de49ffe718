/*
 * Ties a camera stream to the life of a component: opened on mounting, stopped on unmounting, with
 * `state` telling the template which to show.
 */
import { onMounted, onUnmounted, ref, useTemplateRef } from 'vue'
import { openCamera } from '@/device/camera'

/** Shows the camera's picture in the element `video` for as long as the component is there. */
export function useCamera(isWanted = () => true) {
  const video = useTemplateRef<HTMLVideoElement>('video')
  const state = ref<'opening' | 'open' | 'none'>('opening')
  let stream: MediaStream | null = null
  let isClosed = false

  const close = () => stream?.getTracks().forEach(track => track.stop())

  onMounted(async () => {
    if (!isWanted()) return (state.value = 'none')
    try {
      stream = await openCamera()
      // The component may go while the camera is still opening. `close` had no stream to stop
      // then, so it is stopped here, or the camera would stay on.
      if (isClosed) return close()
      video.value!.srcObject = stream
      await video.value!.play()
      state.value = 'open'
    } catch {
      if (!isClosed) state.value = 'none'
    }
  })
  onUnmounted(() => {
    isClosed = true
    close()
  })
  return { video, state }
}
