import { computed } from 'vue'
import { uploadProgress } from '@/upload/progress'
import { commonTexts } from './commonTexts'
import { useTexts } from './texts'

/** What the fitter reads while an upload works: which item of how many is in hand. */
export function useUploadText() {
  const texts = useTexts(commonTexts)
  return computed(() => {
    const { uploadinprogress, uploadingitem } = texts.value
    return `${uploadinprogress}${uploadProgress.items ? ` ${uploadingitem} ${uploadProgress.item}/${uploadProgress.items}` : ''}`
  })
}
