import { computed } from 'vue'
import { uploadProgress } from '@/upload/progress'
import { commonTexts } from './commonTexts'
import { useTexts } from './texts'

/** Gives what the fitter reads during an upload: which item of how many is being sent. */
export function useUploadText() {
  const texts = useTexts(commonTexts)
  return computed(() => {
    const { uploadinprogress, uploadingitem } = texts.value
    const { item, items } = uploadProgress
    return items ? `${uploadinprogress} ${uploadingitem} ${item}/${items}` : uploadinprogress
  })
}
