import { UnloadItem } from '@/server/stockWrites'
import { moverFields, sendEach } from '@/stock/directWrites'
import { DeleteVehicleStockById } from '@/stock/vanStock'
import type { VanStockItem } from '@/stock/vanStockReads'

/** Tells the warehouse of each item. What it accepts is deleted from the van's stock, and what it refuses stays. */
export const UnloadStock = (
  items: readonly Pick<VanStockItem, 'id' | 'itemId' | 'uniqueId'>[],
  ContainerName: string,
  depotId: string,
) =>
  sendEach(
    'stockmanagement',
    items.map(({ id, itemId, uniqueId }) => ({
      location: 'UnloadStock',
      send: UnloadItem,
      fields: { ContainerName, ItemId: itemId, uniqueId, VantroID: null, ...moverFields(depotId) },
      follows: () => DeleteVehicleStockById(id),
    })),
  )
