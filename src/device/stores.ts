/**
 * Gives typed access to the browser's session and local storage, so that a misspelt key fails when
 * the types are checked. Both stores are made by the same function and hold only text. Changes of
 * the device store are also told to one watcher, while those of the session are not.
 */
export type SessionKey =
  | 'addedVehicleList'
  | 'auditList'
  | 'auditType'
  | 'chosenVehicleDetails'
  | 'currentjobid'
  | 'currentMenuLabel'
  | 'currentPage'
  | 'currenttimerinterval'
  | 'currentVehicleType'
  | 'currentwheelpos'
  | 'deletedAuditId'
  | 'developermode'
  | 'individualAudit'
  | 'isTabletInitiated'
  | 'job_current_type'
  | 'jobScroll'
  | 'KorvelCompanySettings'
  | 'openScreen'
  | 'parentjobid'
  | 'policiesShown'
  | 'previousPage'
  | 'sessiontoken'
  | 'signOuts'
  | 'typedUsername'
  | 'untranslatedLists'
  | 'usercompanyid'
  | 'username'
  | 'vehicledata'

/**
 * The keys are a list and not just a type, so that code can go through them at run time. DeviceKey
 * follows from it: a key added here is allowed at once.
 */
export const deviceKeys = [
  'acceptedjobs',
  'app_version',
  'casingBarcodeSequence',
  'changes',
  'connectionstring',
  'CurrentLanguage',
  'DaysUntilCompletedJobDeletion',
  'DefaultVehicleType',
  'deviceidentifier',
  'displayMode',
  'jobIdSuffix',
  'QAVersion',
  'setting_torquewrenchnumber',
  'setting_torquewrenchnumber_timestamp',
  'signOuts',
  'userid',
  // The daily questions about the van
  'endQuestionsAnswered',
  'show_vehiclecheck_end',
  'show_vehiclecheck_start',
  'signInDate',
  'vehicleCheckStart',
  // The van in the warehouse
  'currentVehicleContainer',
  'currentVehicleReg',
  'currentWmsVehicleId',
  'depotId',
  'employeeRef',
  'wmsCurrentTransactionCount',
] as const

export type DeviceKey = (typeof deviceKeys)[number]

interface TextStore<Key extends string> {
  /**
   * Null means that the key is not stored; an empty text is a value of its own.
   */
  get(key: Key): string | null
  set(key: Key, value: string): void
  remove(key: Key): void
}

type Changed<Key> = (key: Key) => void

/**
 * The storage comes as a function, so it is looked up at each use and not when the module loads.
 */
const textStore = <Key extends string>(storage: () => Storage, changed?: Changed<Key>): TextStore<Key> => ({
  get: key => storage().getItem(key),
  set(key, value) {
    storage().setItem(key, value)
    // Told after the write, so the watcher reads the new value. If the write throws, as with a
    // full storage, it is not called.
    changed?.(key)
  },
  remove(key) {
    storage().removeItem(key)
    changed?.(key)
  },
})

let watcher: Changed<DeviceKey> | null = null

/** From now on the function is called after each change of the device store. */
export function watchDevice(changed: Changed<DeviceKey>) {
  // There is room for one watcher: a second call replaces the first.
  watcher = changed
}

/** Lives as long as the window, and outlasts a reload. */
export const session = textStore<SessionKey>(() => sessionStorage)

/** Stays on the device. */
export const device = textStore<DeviceKey>(
  () => localStorage,
  key => watcher?.(key),
)
