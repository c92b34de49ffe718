import { computed, ref } from 'vue'
import { ReloadVan } from '@/stock/vanReload'
import { isSettled, logFault } from './actions'
import { useList } from './list'
import type { Screen } from './screen'

/**
 * Lists what the van carries, or is to fetch. What the device knows shows at once, and the warehouse's answer replaces
 * it.
 */
export function useVanList<Row>(
  screen: Pick<Screen, 'name'>,
  read: () => Promise<readonly Row[]>,
  bring: () => Promise<string | null> = ReloadVan,
) {
  const list = useList(screen, read)
  const reloads = ref(0)

  return {
    list,
    isReloading: computed(() => reloads.value > 0),
    /**
     * Never rejects. Gives the reason why nothing came, which is empty where only the log can say it. Null means that
     * the fitter needs no message.
     */
    async reload(): Promise<string | null> {
      reloads.value++
      try {
        await list.renew()
        return await bring()
      } catch (error) {
        logFault(screen.name, 'reload', error)
        return isSettled(error) ? null : ''
      } finally {
        await list.renew()
        reloads.value--
      }
    },
  }
}
