/*
 * Decides which buttons the main job screen offers. tilesOf writes down all tiles in a fixed
 * order, gives some of them a condition based on the axles, the kind of inspection or the company
 * settings, and then drops those whose condition fails. It reads and changes no state, so it has
 * to be called again when the job or the settings change.
 */
import {
  matDraw,
  matFormatListBulleted,
  matInventory2,
  matPayments,
  matPhotoCamera,
  matRadioButtonUnchecked,
  matSearch,
  matStickyNote2,
  matSwapHoriz,
  matWarehouse,
} from '@quasar/extras/material-icons'
import type { ScreenName } from '@/device/page'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import type { OpenJob } from './job'
import type { jobMainTexts } from './texts'

/** Draws an axle with its wheels, seen from above. */
const axleIcon = 'M3 4h5v6.500h8V4h5v16h-5v-6.500H8V20H3z'

/** A button that opens another screen of the job, or a dialog. */
export interface Tile {
  id: string
  icon: string
  label: string
  /**
   * Each tile in the list below sets either this or a dialog, not both.
   */
  to?: ScreenName
  dialog?: 'details' | 'notes' | 'rates' | 'stocklocations' | 'jobstock'
}

/** Gives the tiles that the job offers. An inspection has fewer than an ordinary job. */
export function tilesOf(
  { axles, inspection }: Pick<OpenJob, 'axles' | 'inspection'>,
  settings: CompanySettings,
  texts: typeof jobMainTexts.english,
): Tile[] {
  const isOrdinary = !inspection
  const isLive = isOrdinary && usesLiveStock(settings)
  // A setting that is absent counts as off.
  const hasReport = settings.TyreReportEnabled === true
  // A tile without isOffered is offered for every job. For an ordinary job the report setting
  // swaps quick inspection for the tyre report. An individual inspection keeps quick inspection
  // whatever the setting says, and any other inspection gets the tyre report if it is enabled. An
  // individual inspection of a vehicle with axles thus ends with four tiles: details, schema,
  // reassign and quick inspection.
  const all: (Tile & { isOffered?: boolean })[] = [
    { id: 'button_details', icon: matFormatListBulleted, label: texts.button_label_details, dialog: 'details' },
    {
      id: 'button_editschema',
      icon: axleIcon,
      label: texts.button_label_editschema,
      to: 'schema',
      isOffered: axles.length > 0,
    },
    {
      id: 'button_reassignwheelpositions',
      icon: matSwapHoriz,
      label: texts.button_label_reassignpositions,
      to: 'reassignpositions',
    },
    {
      id: 'button_quickinspection',
      icon: matSearch,
      label: texts.button_label_quickinspection,
      to: 'quickinspect',
      isOffered: isOrdinary ? !hasReport : inspection === 'individual',
    },
    {
      id: 'button_tyrereport',
      icon: matRadioButtonUnchecked,
      label: 'Tyre Report',
      to: 'tyrereport',
      isOffered: hasReport && inspection !== 'individual',
    },
    {
      id: 'button_takephotos',
      icon: matPhotoCamera,
      label: texts.button_label_photos,
      to: 'job-photos',
      isOffered: isOrdinary,
    },
    {
      id: 'button_fitternotes',
      icon: matStickyNote2,
      label: texts.button_label_fitternotes,
      dialog: 'notes',
      isOffered: isOrdinary,
    },
    {
      id: 'button_ratesandcharges',
      icon: matPayments,
      label: texts.button_label_ratesandcharges,
      dialog: 'rates',
      isOffered: isOrdinary,
    },
    {
      id: 'div_stockmanagement_stocklocations',
      icon: matWarehouse,
      label: 'Stock Locations',
      dialog: 'stocklocations',
      isOffered: isLive,
    },
    {
      id: 'div_stockmanagement_viewstock',
      icon: matInventory2,
      label: 'View Job Stock',
      dialog: 'jobstock',
      isOffered: isLive,
    },
    {
      id: 'button_signatures',
      icon: matDraw,
      label: texts.button_label_signatures,
      to: 'job-signatures',
      isOffered: isOrdinary,
    },
  ]
  // The default stands in for undefined only, so a condition that came out false removes the tile.
  return all.filter(({ isOffered = true }) => isOffered)
}
