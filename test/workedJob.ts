/*
 * Fills the open database with one fixed job, its work items and its photos, written straight to
 * the tables in that order. The rows hang together by the text '845001' in `jobid`. Among them are
 * a work item and a photo of '845002', for which no row goes into `jobs` here, so a query that
 * forgets to filter by job picks up too much.
 */
import { database } from '@/database/connection'

/** A job as the server sends it, worked on: a fitted tyre with the removed one below it, and a photo that the server has. */
export async function workedJob() {
  // The forms of the values matter as much as their content. Flags are the texts 'true' and
  // 'false', `transactionCount` is the text 'null' and not a null, and `mileage` is text with a
  // fraction. 'Bo%27sun' is percent-encoded and decodes to Bo'sun, while `fittername` has its
  // apostrophe plain.
  await database.insertInto('jobs').values({
    id: '845001', companyjobid: 7001, userid: 12, status: 11, scheduleddate: 100, starteddate: 1_790_000_000_000, vehicleid: 3001,
    vehiclevrm: 'AB12 CDE', fleetid: 4, location: 'Yard 2', jobtypeid: 2, axleconfigchanged: 'false', fittername: "Una O'Dell",
    fittersignatureimage: 'data:fitter', drivername: 'Bo%27sun', driversignatureimage: 'data:driver', drivernotavailable: null,
    goodscertified: 'true', signaturestimestamp: 1_790_000_500_000, mileage: '120450.9', torquetarget: 600, wheelremoved: 'true',
    dayrate: 'true', fitternotes: 'gate %22B%22', device_platform: "''", lastmodifieddate: 1_790_000_600_000, synced: 'false',
    osvaxleconfig: '2S;2D;', totalminutesworked: 42, completeddate: 1_790_000_400_000, additionalEmailDestination: '',
    transactionCount: 'null', vehicleTypeId: 3, VersionNumOnPause: '3.1',
  }).execute()
  // Row 7 points to row 6 by the local `id`, not by its `apiid` 9001. Row 8 is also at A1, so the
  // wheel position alone does not tell the jobs apart.
  await database.insertInto('workitems').values([
    { id: 5, jobid: '845001', wheelposition: 'B1' },
    {
      id: 6, apiid: 9001, apiparentworkitemid: 0, jobid: '845001', workitemtypeid: 1, isparent: 'true', wheelposition: 'A1',
      swapfromposition: 'B2', tyreremovalreason: 14, additionaltyreremovalreasons: '3^14', othertyreremovalreason: 'kerb',
      tyrebrandid: 21, tyresizeid: 22, tyrepatternid: 23, treaddepthouter: 14.5, treaddepthmiddle: 14, treaddepthinner: 13.5,
      pressure: 120, barcode: '000123', casingbarcode: '77', casingdestinationid: 2, isnew: 'true', isremould: 'false',
      hasbeenregrooved: 'true', hasrfid: 'true', quantity: '2.7', torque: 600, torquetag: 'T1', torquewrenchnumber: '0042',
      wheelremoved: 'true', wheelremovedreason: 1, comments: 'it%27s new', cost: 12, serialnumber: 'S1', tabletinitiated: 'false',
      completeddate: 1_790_000_300_000, notyreremoved: 'true', followupworkrequired: 'true', TreadDepth_RegroovedTo: 3.5,
      ReTorqueTime_Original: '2026-09-21T10:00:00Z', ReTorqueTime: '2026-09-21T10:30:00Z', InitialTorqueTime_Original: 'i1',
      InitialTorqueTime: 'i2', plyrating: 16, stockcode: 'SC', strecord: '31', otc_ref: 55, CreateFollowupWork: 'true',
      LoadSpeedIndex: '152', SpeedRating: 'M', isObsolete: 'false', ExtensionTypeId: 1, WmsFitCop: 'true', dotCode: '2319',
      DamageSize: 12, DamageReason: 1, TyreCondition: 2, TyreServiceable: 'true', OriginalWheelPosition: 'A1', PressureAfter: 125,
      workPriority: 3, RepairTypeId: 4, followUpWorkOption: 5, ThirdPartyCasingBarcode: '0099',
    },
    { id: 7, jobid: '845001', workitemtypeid: 2, parentworkitemid: 6, wheelposition: 'A1', additionaltyreremovalreasons: 'null', completeddate: '' },
    { id: 8, jobid: '845002', wheelposition: 'A1' },
  ]).execute()
  // Of this job, 31 and 32 are unsynced, but only 31 has an image. Without the filter on `jobid`,
  // 33 would come too.
  await database.insertInto('photos').values([
    { id: 30, jobid: '845001', apiid: 77, image: 'data:known', synced: 'true' },
    { id: 31, jobid: '845001', type: 'Mileage', position: '', time: 1_790_000_200_000, image: 'data:mileage', synced: 'false', comment: 'Mileage', imageSource: 'Camera' },
    { id: 32, jobid: '845001', position: 'A1', synced: 'false' },
    { id: 33, jobid: '845002', image: 'data:other', synced: 'false' },
  ]).execute()
}
