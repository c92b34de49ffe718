/*
 * Plays the live stock server for one company, with vans, items and tyre requests that start as
 * copies of the sample stock. Requests enter through the endpoints table. Reading endpoints answer
 * straight from the lists, while those that change stock go through counted, which picks the van,
 * compares its transaction count and raises it after the movement succeeds. The VantroID of an
 * item or request is the id of its job, and 0 on an item means that no job holds it.
 */
import type { Account, UserEndpoint } from './accounts.ts'
import { mistake, Refusal, type Asked } from './backOffice.ts'
import type { Company } from './company.ts'
import * as sample from './sample/stock.ts'

type Form = Record<string, string | undefined>
type Van = (typeof sample.vans)[number]
type Item = sample.StockItem

const nullIfEmpty = (value = '') => value || null

/** The company's warehouse. It knows where each item is, and how many movements each van has told it. */
export class Warehouse {
  /**
   * Cloned because movements change these objects in place. Otherwise one warehouse would alter
   * the sample data that another starts from.
   */
  private readonly vans = structuredClone(sample.vans)
  private requests = structuredClone(sample.requests)
  private items: Item[] = structuredClone(sample.stock)
  /** The van with which each user has signed in. */
  private readonly vanOfUser = new Map<number, Van>()
  /** Whether a job is accepted. For jobs that are not in here their status says it. */
  private readonly acceptance = new Map<number, boolean>()

  constructor(private readonly company: Company) {}

  /**
   * Compares as text, so the number 301 matches "301" from a query or form. A missing value
   * becomes "" and is refused like an unknown one.
   */
  private van(field: 'registration' | 'VehicleId', value = '') {
    const van = this.vans.find(van => String(van[field]) === value)
    if (!van) throw mistake(`The warehouse has no vehicle "${value}".`)
    return van
  }

  /**
   * A missing id becomes NaN, which equals no number, so it ends in the same 404 as an unknown id.
   */
  private item(id: string | undefined): Item {
    const item = this.items.find(({ ItemId }) => ItemId === Number(id))
    if (!item) throw mistake(`The warehouse has no item "${id}".`, 404)
    return item
  }

  /**
   * The container must stand in the named depot. The right name with another depot's id counts as
   * absent, and itemsIn then gives an empty list.
   */
  private readonly hasContainer = (containerName = '', depotId = '') =>
    sample.containers.some(({ Container, DepotId }) => Container === containerName && DepotId === Number(depotId))

  private readonly itemsIn = ({ query: { containerName, depotId } }: Asked) =>
    this.hasContainer(containerName, depotId) ? this.items.filter(({ Container }) => Container === containerName) : []

  /**
   * Gives the depots where tyres still wait for the job. At the start job 50_007 gives depot 14,
   * and the depot drops out once the request is used up.
   */
  private readonly depotsFor = ({ query }: Asked) =>
    sample.depots.filter(({ Id }) =>
      this.requests.some(({ DepotId, VantroID }) => DepotId === Id && VantroID === Number(query.jobId)),
    )

  /**
   * Makes the endpoint of a movement. The form has to name as many movements of the van as the warehouse knows of. Any
   * other count is refused, since a movement was lost or comes again.
   */
  private readonly counted =
    (move: (form: Form, van: Van, user: Account) => unknown): UserEndpoint =>
    ({ body }, user) => {
      const form = body as Form
      // A form without a VehicleId goes to the van of the user's last sign-in, or to the first van
      // if there was none.
      const van =
        form.VehicleId === undefined
          ? (this.vanOfUser.get(user.userId) ?? this.vans[0]!)
          : this.van('VehicleId', form.VehicleId)
      // The van VN12ABC starts at 41, so its first form must say 41 and the next one 42. A missing
      // count becomes NaN and is refused too.
      if (Number(form.TransactionCount) !== van.transactionCount) {
        throw new Refusal(
          409,
          JSON.stringify({ Message: `The vehicle's count is ${van.transactionCount}, not ${form.TransactionCount}.` }),
        )
      }
      // The count rises only after the movement. If the movement throws, the count stays, and the
      // van can send the form again with the same number.
      const answer = move(form, van, user)
      van.transactionCount++
      // Movements that return nothing are answered with true. Others, such as those that make an
      // item, answer with its number.
      return answer ?? true
    }

  /**
   * Field initialisers run from top to bottom, so this must stay below items. The sample's highest
   * number is 90_412, which makes 90_413 the first new one.
   */
  private lastItemId = Math.max(...this.items.map(({ ItemId }) => ItemId))
  /** Counts on, so that the number of an item that was sold is never given again. */
  private readonly nextItemId = () => ++this.lastItemId

  /**
   * The defaults come first, then the caller's values, and the new numbers last, so that a caller
   * can't override them.
   */
  private add(item: Pick<Item, 'Container' | 'StockId' | 'StockCode' | 'StockLongDescription'> & Partial<Item>): Item {
    const ItemId = this.nextItemId()
    const added = { ...sample.plainItem, Barcode: null, ...item, ItemId, UniqueId: 700_000 + ItemId }
    this.items.push(added)
    return added
  }

  /** Moves the item to a container. Without one the item stays on its van and only belongs to the job. */
  private readonly move = ({ ItemId, ContainerName, VantroID, WheelPosition }: Form) =>
    void Object.assign(this.item(ItemId), ContainerName && { Container: ContainerName }, {
      VantroID: Number(VantroID),
      WheelPosition: nullIfEmpty(WheelPosition),
    })

  /**
   * The job is used just to find the customer's fleet. The casing itself keeps VantroID 0, so it
   * stays on the van when CompleteInvoice removes the items of the job. A fleet without a customer
   * gives a null Customer.
   */
  private createCasing(
    { VantroID, CasingStockId, BrandId, PatternId, Serial, StringBarcodeId, OtcReference }: Form,
    { VehicleContainer }: Van,
  ) {
    const size = sample.casingSizes.find(({ StockId }) => StockId === Number(CasingStockId))
    if (!size) throw mistake(`The warehouse has no casing "${CasingStockId}".`)
    const { fleetId } = this.company.job(VantroID)
    const customer = sample.customers.find(({ CustomerFleetId }) => CustomerFleetId === fleetId)
    return this.add({
      Container: VehicleContainer,
      StockId: size.StockId,
      StockCode: size.Code,
      StockLongDescription: size.Description,
      StockType: 'T',
      IsCasing: true,
      Barcode: nullIfEmpty(StringBarcodeId),
      Serial: nullIfEmpty(Serial),
      OtcReference: Number(OtcReference),
      TyreLink: {
        b: Number(BrandId),
        p: Number(PatternId),
        s: size.StockId - sample.firstCasingSize,
        l: '',
        v: '',
        r: false,
        o: false,
      },
      Customer: customer ? { CustomerFleetId: customer.CustomerFleetId, LedgerFleetId: customer.LedgerFleetId } : null,
    })
  }

  /**
   * This table must stay below counted and move, because both are read while it is being built.
   */
  readonly endpoints: Record<string, UserEndpoint> = {
    '/LiveStockAPI/LiveStockLogin': ({ query }, { userId }) => {
      const van = this.van('registration', query.vanVrm)
      // Set after the van is found, so a sign-in with an unknown registration leaves the user's
      // earlier van in place.
      this.vanOfUser.set(userId, van)
      const { VehicleContainer, DepotId, VehicleId } = van
      return { Employee: `E${userId}`, VehicleContainer, DepotId, VehicleId }
    },
    '/LiveStockAPI/LiveStockLogout': ({ query }) => Boolean(this.van('registration', query.vanVrm)),
    '/LiveStockAPI/GetVehicleTransactionCount': ({ query }) => this.van('VehicleId', query.vehicleId).transactionCount,
    '/LiveStockAPI/GetAllItemsByContainer': this.itemsIn,
    '/LiveStockAPI/GetItemsByContainer': asked => this.itemsIn(asked).filter(({ VantroID }) => !VantroID),
    '/LiveStockAPI/ContainerExists': ({ query }) => this.hasContainer(query.containerName, query.depotId),
    '/LiveStockAPI/GetInvoiceRequestDepots': this.depotsFor,
    '/LiveStockAPI/GetInvoiceDepots': this.depotsFor,
    '/LiveStockAPI/GetRequestsByVehicle': ({ query }) =>
      this.requests.filter(({ DepotId }) => DepotId === Number(query.depotId)),
    '/LiveStockAPI/GetAddOnItems': () => sample.addOnItems,
    '/LiveStockAPI/GetCasingSizes': () => sample.casingSizes,
    '/LiveStockAPI/GetCasingDestinationIds': () => sample.casingDestinationIds,
    '/LiveStockAPI/GetAllCustomers': () => sample.customers,
    '/LiveStockAPI/IsWmsAcceptanceSet': ({ query }) =>
      this.acceptance.get(Number(query.jobId)) ?? this.company.job(query.jobId).jobStatusId !== 1,

    '/LiveStockAPI/MoveItem': this.counted(this.move),
    '/LiveStockAPI/UnloadItem': this.counted(this.move),
    /** The item gets a new number on the van, and the answer tells it. */
    '/LiveStockAPI/LoadItem': this.counted(form => {
      // Runs while the item still has its old number. After the next line the number in the form
      // finds nothing, but the UniqueId is unchanged.
      this.move(form)
      return Object.assign(this.item(form.ItemId), { ItemId: this.nextItemId() }).ItemId
    }),
    /** Moves as many items as the van takes. The rest of the request stays open. */
    '/LiveStockAPI/MoveItemByRequest': this.counted(({ RequestId, UniqueId, ContainerName = '', Quantity }) => {
      const request = this.requests.find(request => request.RequestId === Number(RequestId))
      // The named item only tells the container and the kind of stock. Without a match both are
      // undefined, so nothing is taken and the form is refused below.
      const { Container, StockId } = this.items.find(item => item.UniqueId === Number(UniqueId)) ?? {}
      const taken = this.items
        .filter(item => item.Container === Container && item.StockId === StockId)
        .slice(0, Number(Quantity))
      // Checked before anything changes, so a refused form leaves the items and the request as
      // they were.
      if (!request || !taken.length) throw mistake(`The warehouse has no request "${RequestId}" for "${UniqueId}".`)
      for (const item of taken) Object.assign(item, { Container: ContainerName, VantroID: request.VantroID })
      // The request for job 50_008 starts at 2. Taking one tyre leaves it open with 1, and taking
      // the second removes it.
      request.Quantity -= taken.length
      if (request.Quantity <= 0) this.requests.splice(this.requests.indexOf(request), 1)
    }),
    '/LiveStockAPI/UpdateWheelPosition': this.counted(
      ({ ItemId, WheelPosition }) =>
        void Object.assign(this.item(ItemId), { WheelPosition: nullIfEmpty(WheelPosition) }),
    ),
    '/LiveStockAPI/MoveAddOnItem': this.counted(
      ({ StockId, VantroID, WheelPosition, Quantity }, { VehicleContainer }) => {
        const product = sample.addOnItems.find(item => item.StockId === Number(StockId))
        if (!product) throw mistake(`The warehouse has no add-on item "${StockId}".`)
        // One item holds the whole quantity, and its number is the answer. DeleteAddOnItem takes
        // such a number to remove the item again.
        return this.add({
          Container: VehicleContainer,
          StockId: product.StockId,
          StockCode: product.StockCode,
          StockLongDescription: product.StockDescription,
          VantroID: Number(VantroID),
          WheelPosition: nullIfEmpty(WheelPosition),
          Quantity: Number(Quantity),
        }).ItemId
      },
    ),
    '/LiveStockAPI/DeleteAddOnItem': this.counted(
      ({ itemId }) => void this.items.splice(this.items.indexOf(this.item(itemId)), 1),
    ),
    '/LiveStockAPI/CreateCasingItem': this.counted((form, van) => this.createCasing(form, van)),
    '/LiveStockAPI/AcceptInvoice': this.counted(({ JobId }) => void this.acceptance.set(Number(JobId), true)),
    /** The job's items are sold, and its open requests end. */
    '/LiveStockAPI/CompleteInvoice': this.counted(({ VantroID }) => {
      this.items = this.items.filter(item => item.VantroID !== Number(VantroID))
      this.requests = this.requests.filter(request => request.VantroID !== Number(VantroID))
    }),
    '/LiveStockAPI/RejectLiveStockInvoice': this.counted(({ JobId }) => {
      // The stored false outweighs the job's status in IsWmsAcceptanceSet until AcceptInvoice sets
      // it to true.
      this.acceptance.set(Number(JobId), false)
      // The items stay in their containers and become free for other jobs. Open requests of the
      // job are kept, unlike in CompleteInvoice.
      for (const item of this.items)
        if (item.VantroID === Number(JobId)) Object.assign(item, { VantroID: 0, WheelPosition: null })
    }),
  }
}
