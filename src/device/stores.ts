export type SessionKey =
  | 'currentPage'
  | 'currenttimerinterval'
  | 'developermode'
  | 'sessiontoken'
  | 'usercompanyid'
  | 'username'

export type DeviceKey =
  | 'app_version'
  | 'connectionstring'
  | 'currentVehicleContainer'
  | 'currentVehicleReg'
  | 'currentWmsVehicleId'
  | 'DaysUntilCompletedJobDeletion'
  | 'deviceidentifier'
  | 'displayMode'
  | 'employeeRef'
  | 'QAVersion'
  | 'userid'

export interface TextStore<Key extends string> {
  get(key: Key): string | null
  set(key: Key, value: string): void
  remove(key: Key): void
}

const textStore = <Key extends string>(storage: () => Storage): TextStore<Key> => ({
  get: key => storage().getItem(key),
  set: (key, value) => storage().setItem(key, value),
  remove: key => storage().removeItem(key),
})

/** Lives for one run of the app, a reload included. */
export const session = textStore<SessionKey>(() => sessionStorage)

/** Stays on the device. */
export const device = textStore<DeviceKey>(() => localStorage)
