import { device } from '@/device/stores'
import { database } from '@/database/connection'
import { timedFailure } from '@/database/log'
import { all } from '@/database/query'
import { GetAllItemsByContainer, type WarehouseItem } from '@/server/stock'

/**
 * Looks for an item that the warehouse has made for an earlier call whose answer was lost: it is on the van, and the
 * device does not know it.
 */
export async function findMadeItem(isWanted: (item: WarehouseItem) => boolean): Promise<WarehouseItem | undefined> {
  const items = (await GetAllItemsByContainer(device.get('currentVehicleContainer')!)).filter(isWanted)
  const ids = items.map(({ ItemId }) => ItemId)
  const known = await all(
    database
      .selectFrom('cache_vehiclestock')
      .select('itemId')
      .where('itemId', 'in', ids)
      .union(database.selectFrom('cache_casings').select('itemId').where('itemId', 'in', ids)),
    timedFailure('findMadeItem', 'Failed to find out which items the device has'),
  )
  return items.find(({ ItemId }) => !known.some(({ itemId }) => Number(itemId) === ItemId))
}
