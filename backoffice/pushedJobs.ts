import { Refusal } from './backOffice.ts'
import type { Company } from './company.ts'
import { noDate, statusOf, type SampleJob } from './sample/jobs.ts'
import { workItem, type WorkItem } from './sample/work.ts'

interface PushedWork extends Partial<WorkItem> {
  Tablet_WorkItemId: number
  Tablet_ParentWorkItemId: number
}

interface PushedPhoto {
  image: string
  type: string
}

type Form = Record<string, string> & { 'workItemList[]'?: string | string[]; 'photos[]'?: string | string[] }

/** A field that came once is a text, and one that came more often is a list. */
const listOf = <Row>(texts: string | string[] = []) => [texts].flat().map(text => JSON.parse(text) as Row)
const orNone = (text: string) => (text === 'null' ? null : text)

/** The device sends either all of these fields or none. */
const signatures = (form: Form): Partial<SampleJob> => ({
  driverName: form.driverName,
  driverTelephone: form.driverTelephone,
  signature_DriverName: form.sigDriver_Name,
  signatureImage_Driver: orNone(form.sigImage_Driver!),
  signature_FitterName: form.sigFitter_Name,
  signatureImage_Fitter: orNone(form.sigImage_Fitter!),
  signature_DriverNotAvailable: form.signature_DriverNotAvailable === 'true',
  signature_CustomerRole: form.signature_CustomerRole,
  certifiedGoods: form.goodsCertified === 'true',
  signature_Timestamp: form.signature_Timestamp,
})

const details = (form: Form): Partial<SampleJob> => ({
  ...statusOf(form.completed === 'true' ? 13 : 9),
  recordedDistanceCovered: Number(form.distanceCovered),
  mileageNotAvailable: form.mileageNotAvailable === 'true',
  torqueTagNumber: form.torqueTagNumber,
  torqueWrenchNumber: form.torqueWrenchNumber,
  lastModifiedDate: form.lastModifiedDate,
  startedDate: orNone(form.startedDate!) ?? noDate,
  rates_AdminFree: form.rates_AdminFee === 'true',
  rates_SiteCharge: form.rates_SiteCharge === 'true',
  rates_DayRate: form.rates_DayRate === 'true',
  rates_NightRate: form.rates_NightRate === 'true',
  thirdPartyReference: form.thirdPartyReference,
  orderNumber: form.orderNumber,
  location: form.location,
  InspectionLocationId: Number(form.InspectionLocationId),
})

/**
 * Makes the pushed work items into those of the server. One that the server has already keeps its id, and a new one
 * gets the next id. `ids` has the server's id for each id of the device.
 */
function readWork({ jobId }: SampleJob, pushed: readonly PushedWork[], nextId: () => number) {
  const ids = new Map<number, number>()
  for (const { WorkItemId = 0, Tablet_WorkItemId } of pushed)
    ids.set(Tablet_WorkItemId, WorkItemId > 0 ? WorkItemId : nextId())
  const workItemList = pushed.map(item =>
    workItem(jobId, 0, item.WorkItemTypeId!, item.WheelPosition!, {
      ...item,
      WorkItemId: ids.get(item.Tablet_WorkItemId),
      ParentWorkItemId: ids.get(item.Tablet_ParentWorkItemId) ?? 0,
      TyreRemovalReason: item.TyreRemovalReason || null,
    }),
  )
  return { ids, workItemList }
}

/**
 * Keeps a paused or completed job as its device sends it. Gives a JSON object that has the device's id of each work
 * item under the server's id.
 */
export function keepPushedJob(company: Company, form: Form): string {
  const job = company.job(form.jobId)
  if ([11, 12, 13].includes(job.jobStatusId)) throw new Refusal(409, 'Already completed')
  const { ids, workItemList } = readWork(job, listOf(form['workItemList[]']), company.nextWorkItemId)
  company.changeJob(job.jobId, {
    ...details(form),
    ...(form.sigFitter_Name !== undefined && signatures(form)),
    workItemList,
  })
  if (company.vehicle(form.vehicleId)) company.changeVehicle(job.jobId, form.vehicleId)
  const photos = company.photos.get(job.jobId) ?? []
  const sent = listOf<PushedPhoto>(form['photos[]']).map(({ image, type }, place) => ({
    PhotoId: job.jobId * 1000 + photos.length + place,
    ImageType: type,
    Timestamp: form.lastModifiedDate,
    ImageContent: image,
  }))
  company.photos.set(job.jobId, [...photos, ...sent])
  return JSON.stringify(Object.fromEntries([...ids].map(([localId, id]) => [id, localId])))
}
