import { build } from '@/device/build'
import { AllowLogging } from '@/device/console'
import { switchOn } from '@/device/crashReports'
import { isTablet } from '@/device/identity'
import { device, session, type DeviceKey } from '@/device/stores'
import { database } from '@/database/connection'
import { SetupDatabase } from '@/database/creation'
import { KeepDeviceStore } from '@/database/deviceStore'
import { CreateLogEntry, DeleteLogEntries_LimitToThousand, logInfo, message } from '@/database/log'
import { GetTabletDetailValue_ForDetailName } from '@/database/settings'
import { isComplete, tableExists } from '@/database/tables'
import { UpdateDatabase } from '@/database/upgrade'
import { DeleteCompletedJobs_ByDateCompleted, DeleteRejectedJobs_ByDate } from '@/jobs/retention'

/** Removes what is left of an earlier session, so that nobody is signed in. */
export function forgetSession() {
  session.remove('sessiontoken')
  session.remove('openScreen')
  session.set('developermode', 'false')
  session.set('currenttimerinterval', '15000')
}

/**
 * Stores what other screens need to know about the build and the device. The server is the app's own origin where the
 * build names none.
 */
export function describeApp() {
  const { CURRENT_VERSION, QA_VERSION, DEV_VERSION, servers } = build
  const server = DEV_VERSION ? servers.development : QA_VERSION ? servers.qa : servers.live
  device.set('app_version', CURRENT_VERSION)
  device.set('QAVersion', String(QA_VERSION))
  device.set('connectionstring', server || `${location.origin}/api`)
  device.set('displayMode', isTablet() ? 'tablet' : 'phone')
  AllowLogging()
}

/** The creation writes the version last. A database without it is unfinished and has to be created again. */
const CheckDatabaseExists = async () =>
  (await tableExists('cache_lastupdated', database)) &&
  (await tableExists('tabletdetails', database)) &&
  (await GetTabletDetailValue_ForDetailName('databaseversion')) !== null

/**
 * A column can be missing although the version is right. The version is sent to the server too, so it does not change
 * for what only the device needs.
 */
async function CheckDatabaseVersion() {
  const stored = String(await GetTabletDetailValue_ForDetailName('databaseversion'))
  if (stored !== build.CURRENT_VERSION || !(await isComplete(database)))
    await UpdateDatabase(stored, build.CURRENT_VERSION)
}

/** Makes the database ready, and deletes old jobs and log entries. */
export async function AppStartup() {
  if (await CheckDatabaseExists()) await CheckDatabaseVersion()
  else await SetupDatabase()
  await KeepDeviceStore()
  for (const cleanUp of [
    DeleteCompletedJobs_ByDateCompleted,
    DeleteLogEntries_LimitToThousand,
    DeleteRejectedJobs_ByDate,
  ]) {
    await cleanUp().catch(() => {})
  }
}

const vanFacts: [label: string, key: DeviceKey][] = [
  ['WMS Vehicle Reg: ', 'currentVehicleReg'],
  ['WMS Vehicle ID: ', 'currentWmsVehicleId'],
  ['WMS Vehicle Container: ', 'currentVehicleContainer'],
  ['WMS Employee Ref: ', 'employeeRef'],
]

/** Gives a line for each thing that the device knows about its van. */
const describeVan = () => vanFacts.flatMap(([label, key]) => (device.get(key) ? [label + device.get(key)] : []))

/** Sends uncaught errors to the log. Gives the lines about the van, or none if the reports can't be switched on. */
export async function enableCrashReports(enable = switchOn): Promise<string[]> {
  try {
    await enable(
      ({ message, trace, userId }) =>
        void CreateLogEntry({ file: 'crash', location: userId, description: message, details: trace, code: 0 }),
    )
    return describeVan()
  } catch (error) {
    await logInfo({
      file: 'index',
      location: 'OnDeviceReady',
      description: 'Enabling the crash-report collection failed',
      details: message(error),
    })
    return []
  }
}
