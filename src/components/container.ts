import { onScopeDispose, ref } from 'vue'
import { askAboutContainer, type Place } from '@/stock/containers'
import { ScreenLeft } from './actions'

/** Asks the warehouse about a container. If the fitter closes the dialog meanwhile, the answer is dropped. */
export function useContainer<Answer>(question: (name: string, depotId: string) => Promise<Answer>) {
  const isAsking = ref(false)
  let isClosed = false
  onScopeDispose(() => (isClosed = true))

  async function ask(place: Place) {
    isAsking.value = true
    try {
      return await askAboutContainer(place, (name, depotId) =>
        question(name, depotId).finally(() => {
          if (isClosed) throw new ScreenLeft()
        }),
      )
    } finally {
      isAsking.value = false
    }
  }
  return { isAsking, ask }
}
