import { computed, ref } from 'vue'
import { ReloadVan } from '@/stock/vanReload'
import { isSettled, logFault } from './actions'
import { useList } from './list'
import type { Screen } from './screen'

/**
 * What the van carries, or is to fetch: what the device knows shows at once, and what the warehouse has takes its place
 * when it comes.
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
    /** Never fails. Gives null, or why nothing came: nothing where only the log can say. */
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
