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

/** Before anybody signs in: no signed-in state survives. */
export function forgetSession() {
  session.remove('sessiontoken')
  session.remove('openScreen')
  session.set('developermode', 'false')
  session.set('currenttimerinterval', '15000')
}

/**
 * What the other screens read of the build and the device. The server is the app's own origin where the build names
 * none.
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

/** The version is the last thing that a creation writes: without it the creation has still to be ended. */
const CheckDatabaseExists = async () =>
  (await tableExists('cache_lastupdated', database)) &&
  (await tableExists('tabletdetails', database)) &&
  (await GetTabletDetailValue_ForDetailName('databaseversion')) !== null

/** The server is told the version: what only the device remembers is added without a new one. */
async function CheckDatabaseVersion() {
  const stored = String(await GetTabletDetailValue_ForDetailName('databaseversion'))
  if (stored !== build.CURRENT_VERSION || !(await isComplete(database)))
    await UpdateDatabase(stored, build.CURRENT_VERSION)
}

/** Makes the database ready and deletes what has passed its time. */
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

const vanLines: [label: string, key: DeviceKey][] = [
  ['WMS Vehicle Reg: ', 'currentVehicleReg'],
  ['WMS Vehicle ID: ', 'currentWmsVehicleId'],
  ['WMS Vehicle Container: ', 'currentVehicleContainer'],
  ['WMS Employee Ref: ', 'employeeRef'],
]

/** What the device holds of its van, a line each. */
const heldVanLines = () => vanLines.flatMap(([label, key]) => (device.get(key) ? [label + device.get(key)] : []))

/** Uncaught errors go to the log. Gives the van lines, or none when the reports can't be switched on. */
export async function enableCrashReports(enable = switchOn): Promise<string[]> {
  try {
    await enable(
      ({ message, trace, userId }) =>
        void CreateLogEntry({ file: 'crash', location: userId, description: message, details: trace, code: 0 }),
    )
    return heldVanLines()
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
