import { computed, type Ref } from 'vue'
import { TakePhoto } from '@/device/camera'
import type { InspectionPhoto } from '@/jobs/inspectionPhotos'
import { currentJob } from '@/jobs/currentJob'
import { DeleteQuickInspectPhoto_ByWheelPositionAndJobId } from '@/jobs/photos'

/** The photos of an inspection. New ones are stored when the inspection is saved, but a deletion is final at once. */
export const useWheelPhotos = (photos: Ref<InspectionPhoto[]>) => ({
  photosAt: (wheel: string) => photos.value.filter(({ position }) => position === wheel),

  /** The photos that are not stored yet. */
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
