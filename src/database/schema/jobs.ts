import { any, flag, keyed, named, number, numberedOnce, text, withDefault } from './columns'
import { workDone } from './workDone'

export const jobTables = {
  jobs: keyed({
    id: text,
    companyjobid: any,
    /** The fitter whose job it is. Never sent. */
    userid: any,
    completed: flag,
    /** An ordinary pause does not set it: `status` tells whether the job is paused. */
    paused: flag,
    status: number,
    scheduleddate: number,
    starteddate: number,
    /** A number in jobs of the server and a text in those that were made or changed here: compare it as text. */
    vehicleid: any,
    vehiclevrm: text,
    istrailer: flag,
    fleetid: any,
    location: text,
    drivertelephone: text,
    additionaldetails: text,
    jobtypeid: number,
    axleconfigchanged: flag,
    fittername: text,
    fittersignatureimage: text,
    drivername: text,
    driversignatureimage: text,
    drivernotavailable: flag,
    authbyrole: text,
    goodscertified: flag,
    signaturestimestamp: number,
    mileage: any,
    mileagenotavailable: flag,
    torquetarget: number,
    torquetagnumber: text,
    torquewrenchnumber: text,
    wheelremoved: flag,
    vehicleavailablestart: any,
    vehicleavailableend: any,
    dayrate: flag,
    nightrate: flag,
    sitecharge: flag,
    adminfee: flag,
    fitternotes: text,
    ordernumber: text,
    thirdpartyref: text,
    device_platform: any,
    device_model: any,
    device_UUID: any,
    probeid: any,
    lastmodifieddate: number,
    sentdate: any,
    synced: flag,
    osvaxleconfig: text,
    tabletinitiated: flag,
    totalminutesworked: number,
    completeddate: number,
    parentjobid: withDefault(text, 'NULL'),
    locationid: withDefault(text, 'NULL'),
    quickinspectcomplete: withDefault(flag, 'false'),
    fullinspectcomplete: withDefault(flag, 'false'),
    isFleetAuditParent: withDefault(flag, 'false'),
    isQuickInspect: withDefault(flag, 'false'),
    isFullInspect: withDefault(flag, 'false'),
    isIndividualAudit: withDefault(flag, 'false'),
    originalVehicleId: withDefault(text, 'NULL'),
    originalVehicleVrm: withDefault(text, 'NULL'),
    hasVehicleChanged: withDefault(flag, 'false'),
    timestamp_vehicleChanged: withDefault(text, 'NULL'),
    externaljobid: text,
    /** The temporary id of a job that was made on the device. It stays when the server's id takes its place in `id`. */
    batchnumber: withDefault(text, 'null'),
    rates_LabourCharge: withDefault(flag, 'false'),
    vehicleTypeId: any,
    additionalEmailDestination: text,
    transactionCount: any,
    sitecondition: text,
    TyreReportMandatory: withDefault(flag, 'false'),
    VersionNumOnPause: text,
    /** The fitter has started it here. Until he pauses or completes it, `status` stays as it was. Never sent. */
    begun: flag,
    /** It was paused or completed here and has not been opened since. Never sent. */
    resting: flag,
    /** The server's photos of it have been fetched. Never sent. */
    photosfetched: flag,
    /** What the device has seen of it, as JSON: what others have changed since is found out by this. Never sent. */
    seen: text,
  }),

  workitems: numberedOnce({
    id: number,
    apiid: any,
    workitemtypeid: number,
    isparent: flag,
    parentworkitemid: number,
    apiparentworkitemid: any,
    jobid: text,
    ...workDone,
    /** The wheel that the work was at before the axles changed. Its photos and stock are still there. Never sent. */
    lostposition: text,
    /** True for work that was done here with live stock: what it takes has to come from the fitter's van. Never sent. */
    needsStock: flag,
  }),

  photos: numberedOnce({
    id: number,
    jobid: text,
    apiid: any,
    type: text,
    position: text,
    time: any,
    image: text,
    synced: flag,
    comment: text,
    imageSource: text,
    /** The work that the photo belongs to, while that has no wheel. Never sent. */
    workitemid: number,
  }),

  /** What the fitter has entered on a screen of a job but not saved yet, one row for each field. Never sent. */
  drafts: keyed({
    /**
     * Job, user, screen, position and field in one text. The job's id in it stays the one from when the draft began.
     */
    id: text,
    jobid: text,
    userid: text,
    screen: text,
    position: text,
    field: text,
    /** JSON, with its quotes. */
    value: text,
  }),

  currentjob_latesttyrevalues: named({
    wheelposition: text,
    treaddepthouter: any,
    treaddepthmiddle: any,
    treaddepthinner: any,
    pressure: any,
    brandid: any,
    patternid: any,
    sizeid: any,
    serialnumber: any,
  }),
}
