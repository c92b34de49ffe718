/*
 * Declares the tables for what waits to go to the server, as plain objects that schema spreads
 * into its map; nothing is queued or sent here. A row of uploadqueue names an item by its type and
 * its key. The queue_ tables have data columns of their own, so a queued job has its own status,
 * signatures and mileage beside those in jobs. queue_workitems and queue_photos have a jobqueueid,
 * and queue_axles an axleconfigqueueid, next to their own id.
 */
import { any, flag, keyed, number, numbered, or, text } from './columns'
import { workDone } from './workDone'

/**
 * Ids can come back in the numbered tables: if 7 is the highest and its row is deleted, the next
 * insert without an id gets 7 again. An id kept after its row has gone may therefore name another
 * row; workitems and photos use numberedOnce, which prevents that. pending_newjobs and
 * pending_newvehicles have text ids, which an integer primary key would refuse, so they are keyed.
 * workDone is spread into queue_workitems and workitems, so a change to it reaches both. In
 * queue_workitems, id is the queue row's own key, apart from workitemid.
 */
export const queueTables = {
  uploadqueue: numbered({
    id: number, createddate: number, jobid: text, vehicleid: text, type: text,
    /** The key of the item's row in the table that goes with its type. */
    itemid: number,
    holdinqueue: flag, parentjobid: or(text, 'NULL'),
    /** Runs in which it could not go, though the server was there. */
    waited: or(number, 0),
  }),

  pending_recievedbytablet: keyed({ jobid: number, recieveddate: number }),

  pending_newjobs: keyed({
    id: text, type: number, vehicleid: text, fleetid: any, location: text, starteddate: any, holdinqueue: flag,
    jobcompositeid: text, parentjobid: or(text, 'NULL'), locationid: or(any, 'NULL'), vehiclevrm: or(text, 'null'),
    transactionCount: any,
  }),

  pending_newvehicles: keyed({
    id: text, vrm: text, make: text, fleetid: any, fleetnumber: text, istrailer: flag, osvaxleconfig: text,
    holdinqueue: flag, locationid: or(any, 'NULL'),
    /** The server was asked to make it, and may have done so. */
    attempted: flag,
    /** How often the server has refused it. After the second time it holds up nothing more. */
    refusals: or(number, 0),
  }),

  queue_statusupdates: numbered({
    id: number, addedtoqueuedate: number, jobid: text, statusid: number, comments: text, depotid: number,
    eta: text, createddate: number, rejectionid: number, transactionCount: any, appVersion: text,
  }),

  queue_jobs: numbered({
    id: number, addedtoqueuedate: number, userid: any, jobid: text, companyjobid: any, status: number,
    starteddate: number, axleconfigchanged: flag, fittername: text, fittersignatureimage: text,
    drivername: text, drivertelephone: text, driversignatureimage: text, drivernotavailable: flag,
    authbyrole: text, goodscertified: flag, signaturestimestamp: text, mileage: any, mileagenotavailable: flag,
    torquetarget: number, torquetagnumber: text, torquewrenchnumber: text, wheelremoved: flag,
    dayrate: flag, nightrate: flag, sitecharge: flag, adminfee: flag,
    fitternotes: text, ordernumber: text, thirdpartyref: text,
    device_platform: any, device_model: any, device_UUID: any, probeid: any, osvaxleconfig: text,
    location: text, longitude: any, latitude: any, lastmodifieddate: number, completeddate: number,
    totalminutesworked: number, parentjobid: or(text, 'NULL'), locationid: or(text, 'NULL'),
    quickinspectcomplete: or(flag, 'false'), fullinspectcomplete: or(flag, 'false'),
    isFleetAuditParent: or(flag, 'false'), vehicleid: text, hasVehicleChanged: or(flag, 'false'),
    rates_LabourCharge: or(flag, 'false'), vehicleTypeId: any, additionalEmailDestination: text,
    transactionCount: any, jobType: number, sitecondition: text, VersionNumOnPause: text,
  }),

  queue_workitems: numbered({
    id: number, addedtoqueuedate: number, workitemid: number, jobid: text, jobqueueid: number,
    apiid: any, apiparentworkitemid: any, workitemtypeid: number, isparent: flag, parentworkitemid: number,
    ...workDone,
  }),

  queue_photos: numbered({
    id: number, addedtoqueuedate: number, jobqueueid: number, jobid: text, localid: number, apiid: any,
    type: text, position: text, time: text, image: text, comment: text,
  }),

  queue_cancellations: numbered({ id: number, addedtoqueuedate: number, jobid: text, reason: text, cancelleddate: number }),

  queue_axleconfigs: numbered({ id: number, addedtoqueuedate: number, vehicleid: text, modifieddate: text }),

  queue_axles: numbered({
    id: number, addedtoqueuedate: number, axleconfigqueueid: number, axleorder: number, axletype: text, numwheels: number,
  }),

  queue_casings: numbered({
    id: number, addedtoqueuedate: number, jobId: text, wheelPosition: text, casingStockId: any,
    casingBarcode: text, casingSerialNumber: text, brandid: number, patternid: number, itemId: any,
    sent: or(flag, 'false'), companyId: any, casingDestinationId: number, removalReasonId: number, otcRef: any,
    treadDepthInner: number, treadDepthMiddle: number, treadDepthOuter: number,
  }),
}
