// What each type of stock movement names, and what it does. Whoever adds a type gives it a row here, and one in
// `upload/movementTypes.ts`, which says how the warehouse hears of it. What is left out of either is a type error.

interface MovementFacts {
  /** What the movement's `itemId` is the id of. An add-on item has 0 until the warehouse has made it. */
  itemId: 'item' | 'addOnItem' | 'queuedCasing' | 'nothing'
  effect: 'putsOnJob' | 'takesOffJob' | 'acceptsJob' | 'rejectsJob' | 'completesJob' | 'changesVan'
  /** Once the job is rejected or cancelled, the warehouse is not to hear of it any more. */
  needsJob: boolean
}

export const movementFacts = {
  MoveItem_Job: { itemId: 'item', effect: 'putsOnJob', needsJob: true },
  MoveItem_WheelPosition: { itemId: 'item', effect: 'putsOnJob', needsJob: true },
  MoveItem_Job_Casing: { itemId: 'item', effect: 'putsOnJob', needsJob: true },
  MoveItem_Job_NonStock: { itemId: 'addOnItem', effect: 'putsOnJob', needsJob: true },
  MoveItem_Job_Cancel: { itemId: 'item', effect: 'takesOffJob', needsJob: false },
  MoveItem_Job_RemoveNonStock: { itemId: 'addOnItem', effect: 'takesOffJob', needsJob: false },
  MoveItem_UnloadVehicle: { itemId: 'item', effect: 'changesVan', needsJob: false },
  MoveItem_LoadVehicle: { itemId: 'item', effect: 'changesVan', needsJob: false },
  // The warehouse makes casings of the tyres that came off, once the job is completed.
  CreateCasing: { itemId: 'queuedCasing', effect: 'completesJob', needsJob: true },
  CompleteInvoice: { itemId: 'nothing', effect: 'completesJob', needsJob: true },
  AcceptInvoice: { itemId: 'nothing', effect: 'acceptsJob', needsJob: false },
  RejectInvoice: { itemId: 'nothing', effect: 'rejectsJob', needsJob: false },
  // Nothing records it any more, but one can still wait on a device.
  AcceptJob: { itemId: 'nothing', effect: 'acceptsJob', needsJob: false },
} as const satisfies Record<string, MovementFacts>

export type StockTransactionType = keyof typeof movementFacts

/** The types of movement for which all of these facts hold. */
export const typesWith = (facts: Partial<MovementFacts>) =>
  (Object.keys(movementFacts) as StockTransactionType[]).filter(type =>
    Object.entries(facts).every(([fact, value]) => movementFacts[type][fact as keyof MovementFacts] === value),
  )

/** The id of the item that a movement names; 0 where it names none, or one that the warehouse has yet to make. */
export const idOfItem = (type: StockTransactionType, itemId: string | number | null | undefined) =>
  movementFacts[type].itemId === 'queuedCasing' ? 0 : Number(itemId) || 0
