/*
 * Declares the columns and the key of the cache tables as plain objects, built once at import.
 * keyed and numbered add only the kind of key, and schema spreads the result into the one map from
 * which row types and table names are drawn. The writers in rows.ts go by that map: latestRows
 * takes a table's first column as its key and, where the rows begin with it, keeps only the last
 * of those that share a value. No SQL is run here.
 */
import { any, flag, keyed, number, numbered, or, text } from './columns'

/**
 * The helper objects are spread into table definitions, so a column added or renamed in one
 * changes those tables and their row types. Only cache_jobtypes takes these five.
 * cache_rejectionreasons lists its own seven languages, with cz and pl, and
 * cache_tyreremovalreasons keeps its languages in names, so a new language has to be added in each
 * place. product goes into cache_vehiclestock and cache_casings, while cache_otclinks names the
 * same seven columns itself. Spread them after the key: the first column is the key, so a spread
 * in front would put description_de or brandid in its place.
 */
const translations = {
  description_de: text, description_es: text, description_fr: text, description_se: text, description_it: text,
}

/** What a tyre's product link says of it, where a row repeats it. */
const product = {
  brandid: number, patternid: number, sizeid: number, loadIndex: text, speedRating: text, isRemould: text, isObsolete: text,
}

/**
 * An integer primary key takes only whole numbers, so a table with text ids, such as
 * cache_vehicledata, has to be keyed. Row drops null only for a column called id: the key of
 * cache_commonsizes is sizeid, and its type still allows null. A flag is the text 'true' or
 * 'false', both truthy in JavaScript, so compare it with 'true'. In cache_vanstock the spread
 * copies any before unique is added; set on any itself, it would mark the other columns that share
 * the object. stockid is unique there beside the key, but latestRows looks only at id.
 */
export const cacheTables = {
  cache_jobtypes: numbered({ id: number, description: text, ...translations }),
  cache_workitemtypeclassifications: numbered({ id: number, description: text }),
  cache_workitemtypes: numbered({ id: number, description: text, classificationid: number }),
  cache_casingdestinations: numbered({ id: number, description: text }),
  cache_companydata: numbered({ id: number, name: text }),
  cache_fleetdata: numbered({
    id: number, name: text, fleetcode: text, customer: any, fullname: text, companyid: number, active: flag,
    isOnStop: or(flag, 'false'), allowFollowupWork: or(flag, 'true'), ThirdPartyFleetId: number,
    allowVehicleCreation: or(flag, 'true'),
  }),
  cache_vehicledata: keyed({
    id: text, vrm: text, make: text, fleetid: number, companyid: number, companyname: text, fleetnumber: text,
    mileage: any, istrailer: flag, osvaxleconfig: text, active: any,
    locationid: or(any, 'NULL'), lastinspected: or(text, 'NULL'),
  }),
  cache_vehicleaxledata: numbered({ id: number, vehicleid: text, axleOrder: number, axleType: text, numWheels: number }),
  cache_tyrebranddata: numbered({ id: number, name: text }),
  cache_tyrepatterndata: numbered({ id: number, pattern_long: text, pattern_short: text, pattern_combined: text, brandid: number }),
  cache_tyresizedata: numbered({ id: number, size: text, sizekey_2: text }),
  cache_tyreremovalreasons: numbered({
    id: number, description: text,
    /** In every language, a line each. */
    names: text,
  }),
  cache_locations: keyed({
    id: number, address1: text, address2: text, city: text, companyid: any, countryid: any, countryname: text,
    county: text, createdby: any, createddate: text, locationname: text, postcode: text, telephonenumber: text, fleetid: any,
  }),
  cache_policydetails: keyed({
    PolicyId: number, FleetId: number, PolicyName: text, PolicyContent: text,
    LastModifiedDate: text, StartDate: text, EndDate: text, CompanyId: number,
  }),
  cache_statusupdates: numbered({
    id: number, jobId: text, statusId: number, comments: text, depotId: any, eta: text, createdDate: text,
    reasonId: number, statusSent: flag, sitecondition: text,
  }),
  cache_vehiclecheckquestions: numbered({
    id: number, questionText: text, isStart: flag, isEnd: flag, questionType: number, questionOrder: number,
    isImageMandatory: flag,
  }),
  cache_vehiclecheckanswers: numbered({
    id: number, questionId: number, answerIsChecked: text, answerIsMileage: flag, mileage: number, questionType: number,
    comment: text, answerText: text, answerDate: text, answerImage: text, answerPending: flag,
    isStartOfDayAnswer: flag, isEndOfDayAnswer: flag, userid: text,
  }),
  cache_statusupdatereasons: keyed({ reasonId: number, reasonContent: text, statusTypeId: number }),
  cache_vehicletypes: keyed({
    vehicleTypeId: number, vehicleTypeName: text,
    Barcode: number, Brand: number, NewOrRemould: number, Pattern: number, Pressure: number, Regrooved: number,
    SerialNumber: number, Size: number, ThirtyMinReTorque: number, TorqueTagNumber: number, TorqueWrenchNumber: number,
    TorquedTo: number, TreadDepthInner: number, TreadDepthMiddle: number, TreadDepthOuter: number, WheelRemoved: number,
    DamageSize: number, DamageReason: number, TyreCondition: number, TyreServiceable: number, loadIndex: number,
    speedRating: number, dotCode: number, plyRating: number, pressureAfter: number, RepairType: number,
  }),
  cache_commonbrands: keyed({ brandid: number, brandname: text }),
  cache_commonsizes: numbered({ sizeid: number, size: text, sizekey_2: text }),
  cache_vanstock: numbered({
    id: number, stockid: { ...any, unique: true }, stockcode: any, stockdescription: any, quantity: any, defaultquantity: any,
    quantitydifference: or(any, 0), brandid: any, patternid: any, sizeid: any, strecord: any, otc_ref: any,
  }),
  stocktransactions: numbered({
    id: number, jobid: any, stockid: any, stockcode: any, stockdescription: any, quantity_before: any, quantity_after: any,
    transactionquantity: any, createddate: any, quantitydifference: any, wheelposition_ref: any, queued: or(flag, 'false'),
  }),
  cache_rejectionreasons: keyed({
    rejectionid: number, description: text, allowscomment: flag,
    description_de: text, description_fr: text, description_es: text, description_it: text, description_se: text,
    description_cz: text, description_pl: text,
  }),
  cache_otclinks: numbered({
    id: number, brandid: number, patternid: number, sizeid: number, loadIndex: text, speedRating: text,
    isRemould: text, isObsolete: text, ipc: text,
  }),
  cache_extensions: keyed({ extensionTypeId: number, extensionType: text }),
  cache_vehiclestock: numbered({
    id: number, itemId: any, uniqueId: any, stockId: any, stockCode: text, stockLongDescription: text, barcode: text,
    otcRef: any, stockType: text, ...product,
    jobId: text, wheelPosition: text, jobInitiated: flag, workitemId: number, quantity: or(number, 1),
    isAncillaryStock: or(flag, 'false'), isSold: flag,
  }),
  cache_requeststock: numbered({
    requestId: number, jobId: text, origin: text, stockCode: text, stockLongDescription: text, stockId: any,
    jobComplete: or(flag, 'false'), depotName: text, depotId: any, hasStockBeenPicked: or(flag, 'false'), quantity: number,
  }),
  livestock_transactions: numbered({
    id: number, itemId: any, uniqueId: any, createdDate: text, transactionType: text, requestId: any, destination: text,
    jobId: text, sentDate: text, sent: or(flag, 'false'), vehicleStockId: number, wheelPosition: text, jobInitiated: flag,
    quantity: or(number, 1), transactionCount: any,
  }),
  cache_jobstockdepots: numbered({ id: number, depotId: any, depotName: text, jobId: text }),
  cache_ancillarystock: numbered({ stockId: number, workItemTypeId: number, stockCode: text, stockLongDescription: text }),
  cache_casings: keyed({
    itemId: any, casingStockId: any, casingStockCode: text, casingDescription: text, casingBarcode: text, casingBarcodeId: any,
    casingSerialNumber: text, fleetId: any, ledgerFleetId: any, jobId: text, wheelPosition: text, ...product, otcRef: any, isSold: flag,
  }),
  cache_casingstockids: keyed({ stockId: any, size: text, description: text }),
  cache_wmscasingdestinations: numbered({ casingDestinationId: number }),
  cache_ostivcustomerdetail: keyed({
    korvelFleetId: any, ostivCustomerId: any, fleetCode: text, ostivLedgerFleetId: any, ostivLedgerCustomerId: any,
    ledgerFleetCode: text,
  }),
  cache_riskassessmentquestionjobtypes: numbered({ id: number, questionId: number, jobType: number }),
  cache_riskassessmentquestions: numbered({
    questionId: number, parentQuestionId: number, questionContent: text, type: number,
    isYesValid: flag, isNoValid: flag, isMandatory: flag,
  }),
  cache_riskassessmentanswers: numbered({
    answerId: number, questionId: number, questionType: number, questionIsParent: flag, jobId: text,
    isYesSelected: flag, riskReductionAction: text, isRiskReduced: flag,
  }),
  cache_siteconditions: keyed({ id: number, conditionText: text }),
  cache_tyreconditions: keyed({ id: number, conditionText: text }),
  cache_damagereasons: keyed({ id: number, damageReason: text }),
  cache_workpriority: keyed({ id: number, priority: text }),
  cache_repairtypes: keyed({ id: number, repairType: text }),
  cache_policyfleetlinks: keyed({ id: number, policyId: number, fleetId: number }),
  cache_followupworkoptions: keyed({ id: number, followUpWork: text }),
}
