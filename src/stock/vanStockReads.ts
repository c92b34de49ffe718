import { sql, type NotNull, type SqlBool } from 'kysely'
import { database, type Queries } from '@/database/connection'
import { timedFailure } from '@/database/log'
import { allDecoded, oneDecoded } from '@/database/query'
import { typesWith } from './movementFacts'

interface Selection {
  /** Null for what is free on the van. */
  jobId?: string | null
  /** Null for what was taken for the job and is at no wheel. */
  wheelPosition?: string | null
  /** "T" for tyres, "W" for wheels. */
  type?: string
  /** These types are left out. Stock without a type is not. */
  otherThan?: readonly string[]
  isAddOn?: boolean
}

const removals = typesWith({ itemId: 'addOnItem', effect: 'takesOffJob' })

/** An add-on item whose removal still waits is gone for the fitter. */
const isStillOnJob = sql<SqlBool>`not exists (select 1 from livestock_transactions
  where vehicleStockId = cache_vehiclestock.id and transactionType in (${sql.join(removals)}) and sent = 'false')`

export const vanStockRows = (on: Queries) =>
  on.selectFrom('cache_vehiclestock').selectAll().$narrowType<{ id: NotNull }>().orderBy('id')

/**
 * Reads the van's stock. A property that is left out makes no difference. What is sold with a job only counts at its
 * wheels: nobody can choose it any more.
 */
const readStock = (
  { jobId, wheelPosition, type, otherThan, isAddOn }: Selection,
  on: Queries,
  location: string,
  description: string,
) =>
  allDecoded(
    vanStockRows(on)
      .$if(jobId === null, query => query.where('jobId', 'is', null))
      .$if(typeof jobId === 'string', query => query.where('jobId', '=', jobId!).where(isStillOnJob))
      .$if(wheelPosition === null, query => query.where('isSold', 'is not', 'true'))
      .$if(wheelPosition !== undefined, query => query.where('wheelPosition', 'is', wheelPosition!))
      .$if(type !== undefined, query => query.where('stockType', '=', type!))
      .$if(otherThan !== undefined, query => query.where(sql`coalesce(stockType, '')`, 'not in', otherThan!))
      .$if(isAddOn !== undefined, query => query.where('isAncillaryStock', isAddOn ? '=' : 'is not', 'true')),
    timedFailure(location, description),
  )

export type VanStockItem = Awaited<ReturnType<typeof readStock>>[number]

const readFailed = 'Failed to get vehicle stock'

export const GetUnassignedVehicleStock = (on: Queries = database) =>
  readStock({ jobId: null }, on, 'GetUnassignedVehicleStock', readFailed)

export const GetUnassignedVehicleStockByType = (type: string, on: Queries = database) =>
  readStock({ jobId: null, type }, on, 'GetUnassignedVehicleStockByType', readFailed)

export const GetUnassignedNonTyreVehicleStock = (on: Queries = database) =>
  readStock({ jobId: null, otherThan: ['T', 'W'] }, on, 'GetUnassignedNonTyreVehicleStock', readFailed)

export const GetUnassignedWheelStock = (on: Queries = database) =>
  readStock({ jobId: null, type: 'W' }, on, 'GetUnassignedWheelStock', readFailed)

export const GetFreeTyreStock = (on: Queries = database) =>
  readStock({ jobId: null, type: 'T' }, on, 'GetFreeTyreStock', 'Failed to get free tyre stock')

/** Gives all that the job has except for add-on items. */
export const GetJobStockByJobId = (jobId: string, on: Queries = database) =>
  readStock({ jobId, isAddOn: false }, on, 'GetJobStockByJobId', `Failed to get job stock for job ${jobId}`)

export const GetJobStockByJobIdAndWheelPosition = (jobId: string, wheelPosition: string, on: Queries = database) =>
  readStock(
    { jobId, wheelPosition, isAddOn: false },
    on,
    'GetJobStockByJobIdAndWheelPosition',
    `Failed to get job stock for job ${jobId} against wheel position ${wheelPosition}`,
  )

/** Gives wheels and add-on items too. */
export const GetNonTyreJobStockByWheelPosition = (jobId: string, wheelPosition: string, on: Queries = database) =>
  readStock(
    { jobId, wheelPosition, otherThan: ['T'] },
    on,
    'GetNonTyreJobStockByWheelPosition',
    `Failed to get job stock for job ${jobId}`,
  )

export const GetAddedAncillaryStockByJobId = (jobId: string, on: Queries = database) =>
  readStock(
    { jobId, isAddOn: true },
    on,
    'GetAddedAncillaryStockByJobId',
    `Failed to get ancillary stock for job ${jobId}`,
  )

export const GetAddedAncillaryStockByJobIdAndWheelPosition = (
  wheelPosition: string,
  jobId: string,
  on: Queries = database,
) =>
  readStock(
    { jobId, wheelPosition, isAddOn: true },
    on,
    'GetAddedAncillaryStockByJobIdAndWheelPosition',
    `Failed to get ancillary stock for job ${jobId} and wheelposition ${wheelPosition}`,
  )

/** Gives the tyres that are fitted, and those for the job as a whole. */
export async function GetAssignedAllocatedTyreStockByJobId(jobId: string, on: Queries = database) {
  const tyres = await readStock(
    { jobId, type: 'T' },
    on,
    'GetAssignedAllocatedTyreStockByJobId',
    'Failed to get assigned allocated tyre stock',
  )
  return tyres.filter(({ wheelPosition }) => wheelPosition !== null)
}

export const GetUnassignedAllocatedTyreStockByJobId = (jobId: string, on: Queries = database) =>
  readStock(
    { jobId, wheelPosition: null, type: 'T' },
    on,
    'GetUnassignedAllocatedTyreStockByJobId',
    'Failed to get unassigned allocated tyre stock',
  )

/** Tells whether the job has tyres that are not fitted. */
export const CheckUnallocatedVehicleStockByJobId = async (jobId: string, on: Queries = database) =>
  (await GetUnassignedAllocatedTyreStockByJobId(jobId, on)).length > 0

export const GetUnassignedAllocatedWheelStockByJobId = (jobId: string, on: Queries = database) =>
  readStock(
    { jobId, wheelPosition: null, type: 'W' },
    on,
    'GetUnassignedAllocatedWheelStockByJobId',
    'Failed to get unassigned allocated wheel stock',
  )

/** Leaves out stock without a type. `GetUnassignedNonTyreVehicleStock` gives that too. */
export async function GetUnassignedAllocatedNonTyreStockByJobId(jobId: string, on: Queries = database) {
  const stock = await readStock(
    { jobId, wheelPosition: null, otherThan: ['T', 'W'] },
    on,
    'GetUnassignedAllocatedNonTyreStockByJobId',
    'Failed to get unassigned allocated non tyre stock',
  )
  return stock.filter(({ stockType }) => stockType !== null)
}

export const GetVehicleStockById = (id: number, on: Queries = database) =>
  oneDecoded(
    vanStockRows(on).where('id', '=', id),
    timedFailure('GetVehicleStockById', `Failed to get item for id ${id}`),
  )

/** Gives a row for each stock code that is free, and one for each that a job has. What is sold is not on the van. */
export const GetAllVehicleStockForStockTable = (on: Queries = database) =>
  allDecoded(
    on
      .selectFrom('cache_vehiclestock')
      .select([
        'stockCode',
        'stockLongDescription',
        'jobId',
        'wheelPosition',
        'barcode',
        ({ fn }) => fn.count<number>('stockCode').as('quantity'),
      ])
      .where('isSold', 'is not', 'true')
      .groupBy(['stockCode', 'jobId']),
    timedFailure('GetAllVehicleStockForStockTable', 'Failed to get all stock for vehicle stock table'),
  )

/** Adds the names of the brands, and sorts by brand. Last comes what has no brand that the device knows. */
export async function GetBrandNamesForMultipleStockItems<Item extends Pick<VanStockItem, 'brandid'>>(
  items: readonly Item[],
  on: Queries = database,
) {
  const ids = items.flatMap(({ brandid }) => brandid ?? [])
  const brands = await allDecoded(
    on.selectFrom('cache_tyrebranddata').select(['id', 'name']).where('id', 'in', ids).orderBy('id'),
    timedFailure('GetBrandNamesForMultipleStockItems', 'Failed to get brand names'),
  )
  const isUnknown = ({ brandid }: Item) => !brands.some(({ id }) => id === brandid)
  return [
    ...brands.flatMap(({ id, name }) =>
      items.filter(({ brandid }) => brandid === id).map(item => ({ ...item, brandName: name })),
    ),
    ...items.filter(isUnknown).map(item => ({ ...item, brandName: null })),
  ]
}
