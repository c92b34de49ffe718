import { toRaw } from 'vue'
import { isAddress } from '@/components/signOff'
import { transaction, type Queries } from '@/database/connection'
import { failure } from '@/database/log'
import { oneDecoded } from '@/database/query'
import { encodeText, orEmpty } from '@/database/text'
import { session } from '@/device/stores'
import { currentJob } from '@/jobs/currentJob'
import type { GetPhotoDetailsByJobId } from '@/jobs/photos'
import { changeJob } from '@/jobs/updates'
import { GetFleetName_ForFleetId } from '@/reference/fleets'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import { readEarlierLines } from '@/stock/earlierWork'
import type { VanStockItem } from '@/stock/vanStockReads'
import { lacksTyres, readLines, type SuppliedTyre } from './lines'
import { isOnLine, readStock } from './stock'
import { newTyre, type TyreForms } from './tyre'

/** What the fitter and the customer enter. A draft stores it, so its names stay. */
export interface SupplyForm extends TyreForms {
  location: string
  fittersname: string
  /** The signatures are PNG data texts; null while the pad is blank. */
  fitterssig: string | null
  customersname: string
  customersnumber: string
  customerssig: string | null
  ordernumber: string
  additionalemail: string
  fitternotes: string
}

export interface OpenSupply {
  form: SupplyForm
  fleet: string
  /** Null without live stock. */
  stock: readonly VanStockItem[] | null
  /** The ids of lines whose tyres can have been handed over earlier. */
  earlierLines: readonly number[]
  /** A job that was made on a device can be cancelled. One that came from the office can be rejected. */
  isTabletInitiated: boolean
}

export const LoadJobDetails_SupplyOnly = (jobId: string, settings: CompanySettings): Promise<OpenSupply> =>
  transaction(async tx => {
    const job = await oneDecoded(
      tx
        .selectFrom('jobs')
        .select([
          'fleetid',
          'location',
          'drivername',
          'drivertelephone',
          'fittersignatureimage',
          'driversignatureimage',
          'tabletinitiated',
          'additionalEmailDestination',
          'ordernumber',
          'fitternotes',
        ])
        .where('id', '=', jobId),
      failure('LoadJobDetails_SupplyOnly', 'Failed to read job details', 203, 'supplyonly'),
    )
    if (!job) throw new Error(`Job ${jobId} is no longer on the device`)
    const stock = usesLiveStock(settings) ? await readStock(jobId, tx) : null
    return {
      form: {
        ...(await readLines(jobId, stock?.filter(item => item.jobId !== null) ?? [], tx)),
        tyre: newTyre(),
        location: orEmpty(job.location),
        fittersname: session.get('username') ?? '',
        fitterssig: orEmpty(job.fittersignatureimage) || null,
        customersname: orEmpty(job.drivername),
        customersnumber: orEmpty(job.drivertelephone),
        customerssig: orEmpty(job.driversignatureimage) || null,
        ordernumber: orEmpty(job.ordernumber),
        additionalemail: settings.EnableAdditionalEmailDestinations ? orEmpty(job.additionalEmailDestination) : '',
        fitternotes: orEmpty(job.fitternotes),
      },
      fleet: await GetFleetName_ForFleetId(job.fleetid, tx),
      stock,
      earlierLines: await readEarlierLines(jobId, tx),
      isTabletInitiated: job.tabletinitiated === 'true',
    }
  })

/**
 * Brings a restored draft into line with what is stored now. Lines that were deleted and tyres that have left the van
 * go, and stored lines that the draft lacks are added.
 */
export function matchDraft(form: SupplyForm, stored: readonly SuppliedTyre[], stock: readonly VanStockItem[] | null) {
  const findInStock = (item: VanStockItem | null) => stock?.find(({ itemId }) => itemId === item?.itemId) ?? null
  form.tyre.item = findInStock(form.tyre.item)
  // Without a draft the lines are still the stored ones.
  if (toRaw(form.lines) === stored) return
  const kept = form.lines
    .filter(({ id }) => id === null || stored.some(line => line.id === id))
    // A draft from an older version of the app can lack the tyres.
    .map(line => ({ ...line, tyres: (line.tyres ?? []).flatMap(item => findInStock(item) ?? []) }))
  form.nextRow = Math.max(form.nextRow, ...kept.map(({ row }) => row + 1))
  const missingLines = stored
    .filter(({ id }) => !kept.some(line => line.id === id))
    .map(line => ({ ...line, row: form.nextRow++, tyres: line.tyres.filter(item => !isOnLine({ lines: kept }, item)) }))
  form.lines = [...kept, ...missingLines]
}

export type Lack =
  'fittersname' | 'fitterssig' | 'customersname' | 'customerssig' | 'suppliedtyres' | 'lines' | 'additionalemail'

const lacksLoadOrSpeed = ({ loadIndex, speedRating }: SuppliedTyre) => loadIndex === null || speedRating === null

/** Gives what is still missing before the job can be sent. */
export function findMissing(form: SupplyForm, settings: CompanySettings): Lack[] {
  const tests: Record<Lack, boolean> = {
    fittersname: !form.fittersname.trim(),
    fitterssig: !form.fitterssig,
    customersname: !form.customersname.trim(),
    customerssig: !form.customerssig,
    suppliedtyres: !form.lines.length,
    lines: form.lines.some(lacksLoadOrSpeed),
    additionalemail: settings.EnableAdditionalEmailDestinations === true && !isAddress(form.additionalemail),
  }
  return (Object.keys(tests) as Lack[]).filter(lack => tests[lack])
}

/** Gives the lines that lack tyres of the van. The fitter has to say whether those of `earlier` were handed over. */
export function findWithoutTyres({ lines }: SupplyForm, { stock, earlierLines }: Omit<OpenSupply, 'form'>) {
  const lacking = stock ? lines.filter(lacksTyres) : []
  const isEarlier = ({ id }: SuppliedTyre) => id !== null && earlierLines.includes(id)
  return { earlier: lacking.filter(isEarlier), refused: lacking.filter(line => !isEarlier(line)) }
}

/** The customer is stored in the columns where other jobs have the driver. */
export const SaveForm = (form: SupplyForm, isComplete: boolean, tx: Queries) => {
  const now = Date.now()
  const jobId = currentJob().id
  return changeJob(
    jobId,
    {
      location: encodeText(form.location),
      fittername: encodeText(form.fittersname),
      fittersignatureimage: form.fitterssig,
      drivername: encodeText(form.customersname),
      drivertelephone: encodeText(form.customersnumber),
      driversignatureimage: form.customerssig,
      fitternotes: encodeText(form.fitternotes),
      ordernumber: encodeText(form.ordernumber),
      additionalEmailDestination: form.additionalemail ? encodeText(form.additionalemail) : null,
      signaturestimestamp: now,
      completeddate: isComplete ? now : 0,
      totalminutesworked: -1,
    },
    {
      ...failure('UpdateJobLocal', `Failed to update local copy of job ${jobId}`, 202, 'supplyonly'),
      alert: 'Failed to save job details. Please check the values entered and try again.',
    },
    tx,
  )
}

export type SupplyPhoto = Pick<
  Awaited<ReturnType<typeof GetPhotoDetailsByJobId>>[number],
  'id' | 'image' | 'imageSource'
>
