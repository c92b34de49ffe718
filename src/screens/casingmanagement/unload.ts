import { UnloadItem } from '@/server/stockWrites'
import { DeleteCasingByItemId, type Casing } from '@/stock/casings'
import { moverFields, sendEach } from '@/stock/directWrites'

/** What the depot takes leaves the van. The first refusal ends it: that casing and those after it stay. */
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
