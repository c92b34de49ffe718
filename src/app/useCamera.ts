import { onMounted, onUnmounted, ref, useTemplateRef } from 'vue'
import { openCamera } from '@/device/camera'

/** Shows the camera's picture in the element `video` for as long as the component is there. */
export function useCamera(wanted = () => true) {
  const video = useTemplateRef<HTMLVideoElement>('video')
  const state = ref<'opening' | 'open' | 'none'>('opening')
  let stream: MediaStream | null = null
  let gone = false

  const close = () => stream?.getTracks().forEach(track => track.stop())

  onMounted(async () => {
    if (!wanted()) return (state.value = 'none')
    try {
      stream = await openCamera()
      if (gone) return close()
      video.value!.srcObject = stream
      await video.value!.play()
      state.value = 'open'
    } catch {
      if (!gone) state.value = 'none'
    }
  })
  onUnmounted(() => {
    gone = true
    close()
  })
  return { video, state }
}
