import { any, flag, keyed, named, number, numbered, or, text } from './columns'
import { workDone } from './workDone'

export const jobTables = {
  jobs: keyed({
    id: text, companyjobid: any, userid: any, completed: flag, paused: flag, status: number,
    scheduleddate: number, starteddate: number,
    /** The server's jobs hold a number, those made or changed here a text: compare it as text. */
    vehicleid: any, vehiclevrm: text, istrailer: flag, fleetid: any, location: text,
    drivertelephone: text, additionaldetails: text, jobtypeid: number, axleconfigchanged: flag,
    fittername: text, fittersignatureimage: text, drivername: text, driversignatureimage: text,
    drivernotavailable: flag, authbyrole: text, goodscertified: flag, signaturestimestamp: number,
    mileage: any, mileagenotavailable: flag,
    torquetarget: number, torquetagnumber: text, torquewrenchnumber: text, wheelremoved: flag,
    vehicleavailablestart: any, vehicleavailableend: any,
    dayrate: flag, nightrate: flag, sitecharge: flag, adminfee: flag,
    fitternotes: text, ordernumber: text, thirdpartyref: text,
    device_platform: any, device_model: any, device_UUID: any, probeid: any,
    lastmodifieddate: number, sentdate: any, synced: flag, osvaxleconfig: text, tabletinitiated: flag,
    totalminutesworked: number, completeddate: number,
    parentjobid: or(text, 'NULL'), locationid: or(text, 'NULL'),
    quickinspectcomplete: or(flag, 'false'), fullinspectcomplete: or(flag, 'false'),
    isFleetAuditParent: or(flag, 'false'), isQuickInspect: or(flag, 'false'),
    isFullInspect: or(flag, 'false'), isIndividualAudit: or(flag, 'false'),
    originalVehicleId: or(text, 'NULL'), originalVehicleVrm: or(text, 'NULL'),
    hasVehicleChanged: or(flag, 'false'), timestamp_vehicleChanged: or(text, 'NULL'),
    externaljobid: text,
    /** The temporary id of a job created on the device; it stays when the server's id replaces `id`. */
    batchnumber: or(text, 'null'),
    rates_LabourCharge: or(flag, 'false'), vehicleTypeId: any, additionalEmailDestination: text,
    transactionCount: any, sitecondition: text, TyreReportMandatory: or(flag, 'false'), VersionNumOnPause: text,
    /** The fitter has started it here. Its status stays as it was until it is paused or completed. Never sent. */
    begun: flag,
    /** It was paused or completed here, and not opened since. Never sent. */
    resting: flag,
    /** The device has the photos that the server had. Never sent. */
    photosfetched: flag,
  }),

  workitems: numbered({
    id: number, apiid: any, workitemtypeid: number, isparent: flag, parentworkitemid: number, apiparentworkitemid: any,
    jobid: text, ...workDone,
    /** The wheel that the work has lost: its photos and stock are still there. Never sent. */
    lostposition: text,
  }),

  photos: numbered({
    id: number, jobid: text, apiid: any, type: text, position: text, time: any, image: text, synced: flag,
    comment: text, imageSource: text,
    /** Whose photo it is, while its work has no wheel. Never sent. */
    workitemid: number,
  }),

  /** What a fitter has entered on a screen of a job and not yet saved, a row a field. Never sent. */
  drafts: keyed({
    /** All that says which field it is. The job's id in it stays the one that the job had when the draft began. */
    id: text,
    jobid: text, userid: text, screen: text, position: text, field: text,
    /** JSON, with its quotes. */
    value: text,
  }),

  currentjob_latesttyrevalues: named({
    wheelposition: text, treaddepthouter: any, treaddepthmiddle: any, treaddepthinner: any, pressure: any,
    brandid: any, patternid: any, sizeid: any, serialnumber: any,
  }),
}
