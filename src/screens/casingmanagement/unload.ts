import { UnloadItem } from '@/server/stockWrites'
import { DeleteCasingByItemId, type Casing } from '@/stock/casings'
import { moverFields, sendEach } from '@/stock/directWrites'

/**
 * Tells the warehouse of each casing, and deletes from the van what it accepts. The first refusal ends this: that
 * casing and those after it stay.
 */
export const MoveCasings = (casings: readonly Pick<Casing, 'itemId'>[], ContainerName: string, depotId: string) =>
  sendEach(
    'casingmanagement',
    casings.map(({ itemId }) => ({
      location: 'MoveCasings',
      send: UnloadItem,
      fields: {
        ContainerName,
        ItemId: Number(itemId),
        uniqueId: 0,
        VantroID: null,
        WheelPosition: null,
        ...moverFields(depotId),
      },
      follows: () => DeleteCasingByItemId(Number(itemId)),
    })),
    { stopsAtRefusal: true },
  )
