import { computed, type Ref } from 'vue'
import { TakePhoto } from '@/device/camera'
import type { InspectionPhoto } from '@/jobs/inspectionPhotos'
import { currentJob } from '@/jobs/currentJob'
import { DeleteQuickInspectPhoto_ByWheelPositionAndJobId } from '@/jobs/photos'

/** Those of an inspection. What is taken waits for its save; a deletion holds at once. */
export const useWheelPhotos = (photos: Ref<InspectionPhoto[]>) => ({
  photosAt: (wheel: string) => photos.value.filter(({ position }) => position === wheel),

  /** Those that are not stored yet. */
  taken: computed({
    get: () => photos.value.filter(({ id }) => id === null),
    set: taken => (photos.value = [...photos.value.filter(({ id }) => id !== null), ...taken]),
  }),

  take: async (position: string, imageSource: 'Camera' | 'Gallery' = 'Camera') => {
    const image = await TakePhoto(imageSource)
    if (image) photos.value = [...photos.value, { id: null, position, image, imageSource }]
  },

  remove: async (wheel: string) => {
    await DeleteQuickInspectPhoto_ByWheelPositionAndJobId(currentJob().id, wheel)
    photos.value = photos.value.filter(({ position }) => position !== wheel)
  },
})
