/*
 * Loads, checks and stores the form with which a job is signed off. LoadSignatureData turns the
 * job row and its closing photos into one form object, which the screen can change; FieldsEntered
 * marks on that same object what is missing, and SaveSignatureData writes it back in one
 * transaction. Whether a photo has a source runs through all of it: loaded photos have none, and
 * only those with one are written. Saving does not check the form itself, so FieldsEntered has to
 * be called before it.
 */
import { markAddress, markEmpty, openSignOff, signOffColumns, storedSignOff, type SignOff } from '@/components/signOff'
import { database, transaction, type Queries } from '@/database/connection'
import { failure } from '@/database/log'
import { all, oneDecoded } from '@/database/query'
import { encodeText, flagOf } from '@/database/text'
import { currentJob } from '@/jobs/currentJob'
import { AddOrUpdateJobPhoto_MultipleDetails, GetVehicleAfterPhotoDetailsByJob, storeOnlyPhoto } from '@/jobs/photos'
import { changeJob } from '@/jobs/updates'
import { summarizeWork, type WheelSummary } from '@/jobs/workSummary'
import type { CompanySettings } from '@/server/companySettings'

interface ClosingPhoto {
  image: string
  /** Only photos that were taken on this visit have one. */
  source?: 'Camera' | 'Gallery'
}

/** The signatures and photos that can be missing. Missing texts stand in `marks`. */
type Lack = 'fitterssig' | 'driverssig' | 'vehicleafter' | 'driverid' | 'signout'

/**
 * Texts are held decoded, with an empty text where the row has null. A missing signature or single
 * photo is null instead, and FieldsEntered tests for exactly that.
 */
export interface JobSignOff extends SignOff {
  location: string
  isDriverUnavailable: boolean
  driversname: string
  authrole: string
  driversnumber: string
  driverssig: string | null
  additional_email: string
  isAccepted: boolean
  /** False for a job that is labour only, and for a company that takes no such photos. */
  hasPhotos: boolean
  vehicleAfter: ClosingPhoto[]
  driverId: ClosingPhoto | null
  signOut: ClosingPhoto | null
  /**
   * Not stored with the job: it is false again each time the form is loaded.
   */
  isSignOutUnavailable: boolean
  /**
   * Replaced as a whole by each check, so it shows the state at the last check and not after later
   * changes.
   */
  lacks: Set<Lack>
}

/** Gives the work of the job, without what is at no wheel of the vehicle. */
export async function readSummary(jobId: string): Promise<WheelSummary[]> {
  // Without a current vehicle there are no wheels, and the summary is empty.
  const wheels = currentJob().vehicle?.wheelPositions ?? []
  const work = await summarizeWork(
    jobId,
    failure('PopulateSummaryTable', 'Failed to read the work of the job', 203, 'job-signatures'),
  )
  return work.filter(({ wheelPosition }) => wheels.includes(wheelPosition))
}

/** If photos can't be read, that is only logged, so that it keeps nobody from signing. */
async function readPhotos(jobId: string): Promise<Pick<JobSignOff, 'vehicleAfter' | 'driverId' | 'signOut'>> {
  // One query fetches both kinds. If it fails, the empty list makes both photos look as if they
  // were not taken.
  const singlePhotos = await all(
    database
      .selectFrom('photos')
      .select(['image', 'type'])
      .where('jobid', '=', jobId)
      .where('type', 'in', ['DriverId', 'SignOut'])
      .orderBy('id'),
    failure('GetAdditionalPhotos', 'Failed to read the closing photos', 203, 'job-signatures'),
  ).catch(() => [])
  // Caught apart from the query above, so that a failure of one does not lose the photos of the
  // other.
  const vehicleAfter = await GetVehicleAfterPhotoDetailsByJob(jobId).catch(() => null)
  const findPhoto = (wanted: string) => {
    // Should there be several of a kind, the one with the lowest id is used.
    const photo = singlePhotos.find(({ type }) => type === wanted)
    // A row without an image still counts as a photo, since the check only looks for null.
    return photo ? { image: photo.image ?? '' } : null
  }
  return {
    vehicleAfter: (vehicleAfter ?? []).map(({ image }) => ({ image: image ?? '' })),
    driverId: findPhoto('DriverId'),
    signOut: findPhoto('SignOut'),
  }
}

export async function LoadSignatureData(jobId: string, settings: CompanySettings): Promise<JobSignOff> {
  const job = await oneDecoded(
    database
      .selectFrom('jobs')
      .select([
        ...signOffColumns,
        'location',
        'drivername',
        'drivernotavailable',
        'authbyrole',
        'drivertelephone',
        'goodscertified',
        'driversignatureimage',
        'additionalEmailDestination',
        'rates_LabourCharge',
      ])
      .where('id', '=', jobId),
    failure('LoadSignatureData', 'Failed to read signature data', 203, 'job-signatures'),
  )
  // An absent row is no failed query, so it needs an error of its own.
  if (!job) throw new Error(`Job ${jobId} is no longer on the device`)
  // Both conditions must hold. The charge is stored as text, and only 'true' makes the job labour
  // only.
  const hasPhotos = settings.AdditionalPhotosEnabled === true && job.rates_LabourCharge !== 'true'
  // An empty signature image becomes null, as an empty text would pass for a signature. The photo
  // queries are skipped when the job takes no closing photos.
  return {
    ...openSignOff(job),
    location: job.location ?? '',
    isDriverUnavailable: job.drivernotavailable === 'true',
    driversname: job.drivername ?? '',
    authrole: job.authbyrole ?? '',
    driversnumber: job.drivertelephone ?? '',
    driverssig: job.driversignatureimage || null,
    additional_email: job.additionalEmailDestination ?? '',
    isAccepted: job.goodscertified === 'true',
    hasPhotos,
    ...(hasPhotos ? await readPhotos(jobId) : { vehicleAfter: [], driverId: null, signOut: null }),
    isSignOutUnavailable: false,
    lacks: new Set(),
  }
}

/** Marks all that is missing, and tells whether the form is complete. */
export function FieldsEntered(form: JobSignOff, settings: CompanySettings): boolean {
  // The name is trimmed and the location is not, so a single space is refused for the name but
  // accepted for the location. The result is kept for the end, so that the checks below still run
  // and the fitter sees everything that is missing at once.
  const areFilled = markEmpty(form, { location: form.location, driversname: form.driversname.trim() })
  // If the company does not use the extra address, an empty text is checked in its place, so what
  // the form holds there has no say.
  const isAddressRight = markAddress(
    form,
    'additional_email',
    settings.EnableAdditionalEmailDestinations ? form.additional_email : '',
  )

  const needsPhotos = form.hasPhotos && settings.AdditionalPhotosMandatory === true
  // The record type demands an entry for each kind of Lack, so a new kind can't be forgotten here.
  // With photos needed, no driver's ID and the driver present, driverid is false and becomes a
  // lack; with isDriverUnavailable set it is true.
  const isGiven: Record<Lack, boolean> = {
    fitterssig: form.fitterssig !== null,
    driverssig: form.driverssig !== null,
    vehicleafter: !needsPhotos || form.vehicleAfter.length > 0,
    driverid: !needsPhotos || form.driverId !== null || form.isDriverUnavailable,
    signout: !needsPhotos || form.signOut !== null || form.isSignOutUnavailable,
  }
  // A new set drops the lacks that have been put right since the last check.
  form.lacks = new Set((Object.keys(isGiven) as Lack[]).filter(lack => !isGiven[lack]))
  return areFilled && isAddressRight && !form.lacks.size
}

const notSaved = failure('SaveSignatureData', 'Failed to save signature data', 202, 'job-signatures')

/** Stores only the photos of this visit, since the server may have the others already. */
export const SaveSignatureData = (jobId: string, form: JobSignOff, on: Queries = database) =>
  transaction(async tx => {
    // The job and its photos share this transaction, so a photo that can't be stored also undoes
    // the changes to the job. An empty location is stored as null, whereas the other texts stay
    // empty texts.
    await changeJob(
      jobId,
      {
        ...storedSignOff(form),
        location: encodeText(form.location) || null,
        drivernotavailable: flagOf(form.isDriverUnavailable),
        drivername: encodeText(form.driversname),
        drivertelephone: encodeText(form.driversnumber),
        authbyrole: encodeText(form.authrole),
        driversignatureimage: form.driverssig,
        goodscertified: flagOf(form.isAccepted),
        additionalEmailDestination: encodeText(form.additional_email),
      },
      notSaved,
      tx,
    )
    // Gives a list of one photo, or an empty one if the photo is not of this visit.
    const listIfNew = (photo: ClosingPhoto | null, type: string, comment: string) =>
      photo?.source ? [{ image: photo.image, type, comment, imageSource: photo.source }] : []
    // Loaded photos yield empty lists and vanish in the flatMap: one loaded and one new photo
    // leave a list of one.
    await AddOrUpdateJobPhoto_MultipleDetails(
      jobId,
      form.vehicleAfter.flatMap(photo => listIfNew(photo, 'VehicleAfter', 'Vehicle Image - Post Work')),
      tx,
    )
    for (const photo of [
      ...listIfNew(form.driverId, 'DriverId', 'Driver/Authoriser ID'),
      ...listIfNew(form.signOut, 'SignOut', 'Finished at Site'),
    ]) {
      // There is one photo of each of these kinds, so a retaken one takes over the existing row
      // instead of adding a second. It must run on tx, or it would not be undone with the rest.
      await storeOnlyPhoto(jobId, photo, tx)
    }
  }, on)
