/*
 * Links the name of each screen to the component that draws it. Code elsewhere can then ask for a
 * screen by its name alone, as `openPage` does, without importing the component. That keeps the
 * folders below `app` free of imports from `screens`, which the lint rules forbid them. The
 * components are imported directly and not on demand, so they are loaded together with the app and
 * no screen has to be fetched when it is opened.
 */
import type { Component } from 'vue'
import type { ScreenName } from '@/device/page'
import CasingManagement from '@/screens/casingmanagement/CasingManagement.vue'
import ChangeVehicle from '@/screens/changevehicle/ChangeVehicle.vue'
import CompletedJobs from '@/screens/completedjobs/CompletedJobs.vue'
import DatabaseEditor from '@/screens/databaseeditor/DatabaseEditor.vue'
import FleetAuditHome from '@/screens/fleetaudithome/FleetAuditHome.vue'
import FleetAuditMain from '@/screens/fleetauditmain/FleetAuditMain.vue'
import FleetAuditSignatures from '@/screens/fleetauditsignatures/FleetAuditSignatures.vue'
import Home from '@/screens/home/Home.vue'
import Index from '@/screens/index/Index.vue'
import JobMain from '@/screens/job-main/JobMain.vue'
import JobPhotos from '@/screens/job-photos/JobPhotos.vue'
import JobSignatures from '@/screens/job-signatures/JobSignatures.vue'
import JobsOnHold from '@/screens/jobsonhold/JobsOnHold.vue'
import JobsToDo from '@/screens/jobstodo/JobsToDo.vue'
import NewJob from '@/screens/newjob/NewJob.vue'
import NewSupplyOnly from '@/screens/newsupplyonly/NewSupplyOnly.vue'
import QuickInspect from '@/screens/quickinspect/QuickInspect.vue'
import ReassignPositions from '@/screens/reassignpositions/ReassignPositions.vue'
import Schema from '@/screens/schema/Schema.vue'
import Settings from '@/screens/settings/Settings.vue'
import StockManagement from '@/screens/stockmanagement/StockManagement.vue'
import SupplyOnly from '@/screens/supplyonly/SupplyOnly.vue'
import TyreReport from '@/screens/tyrereport/TyreReport.vue'
import ViewLogs from '@/screens/viewlogs/ViewLogs.vue'
import WheelPosition from '@/screens/wheelposition/WheelPosition.vue'

/**
 * The type demands an entry for each `ScreenName` and allows no other key, so a new name there
 * fails the type check until its component is added here. The keys must match those names to the
 * letter, with the hyphen in `job-main`, `job-photos` and `job-signatures` but none in `jobstodo`
 * or `jobsonhold`.
 */
export const screens: Record<ScreenName, Component> = {
  casingmanagement: CasingManagement,
  changevehicle: ChangeVehicle,
  completedjobs: CompletedJobs,
  databaseeditor: DatabaseEditor,
  fleetaudithome: FleetAuditHome,
  fleetauditmain: FleetAuditMain,
  fleetauditsignatures: FleetAuditSignatures,
  home: Home,
  index: Index,
  'job-main': JobMain,
  'job-photos': JobPhotos,
  'job-signatures': JobSignatures,
  jobsonhold: JobsOnHold,
  jobstodo: JobsToDo,
  newjob: NewJob,
  newsupplyonly: NewSupplyOnly,
  quickinspect: QuickInspect,
  reassignpositions: ReassignPositions,
  schema: Schema,
  settings: Settings,
  stockmanagement: StockManagement,
  supplyonly: SupplyOnly,
  tyrereport: TyreReport,
  viewlogs: ViewLogs,
  wheelposition: WheelPosition,
}
