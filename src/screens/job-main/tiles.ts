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

/** An axle with its wheels, from above. */
const axleIcon = 'M3 4h5v6.500h8V4h5v16h-5v-6.500H8V20H3z'

/** Opens another screen of the job, or a dialog over it. */
export interface Tile {
  id: string
  icon: string
  label: string
  to?: ScreenName
  dialog?: 'details' | 'notes' | 'rates' | 'stocklocations' | 'jobstock'
}

/** An inspection has fewer of them. */
export function tilesOf(
  { axles, inspection }: Pick<OpenJob, 'axles' | 'inspection'>,
  settings: CompanySettings,
  words: typeof jobMainTexts.english,
): Tile[] {
  const isOrdinary = !inspection
  const isLive = isOrdinary && usesLiveStock(settings)
  const hasReport = settings.TyreReportEnabled === true
  const all: (Tile & { offered?: boolean })[] = [
    { id: 'button_details', icon: matFormatListBulleted, label: words.button_label_details, dialog: 'details' },
    {
      id: 'button_editschema',
      icon: axleIcon,
      label: words.button_label_editschema,
      to: 'schema',
      offered: axles.length > 0,
    },
    {
      id: 'button_reassignwheelpositions',
      icon: matSwapHoriz,
      label: words.button_label_reassignpositions,
      to: 'reassignpositions',
    },
    {
      id: 'button_quickinspection',
      icon: matSearch,
      label: words.button_label_quickinspection,
      to: 'quickinspect',
      offered: isOrdinary ? !hasReport : inspection === 'individual',
    },
    {
      id: 'button_tyrereport',
      icon: matRadioButtonUnchecked,
      label: 'Tyre Report',
      to: 'tyrereport',
      offered: hasReport && inspection !== 'individual',
    },
    {
      id: 'button_takephotos',
      icon: matPhotoCamera,
      label: words.button_label_photos,
      to: 'job-photos',
      offered: isOrdinary,
    },
    {
      id: 'button_fitternotes',
      icon: matStickyNote2,
      label: words.button_label_fitternotes,
      dialog: 'notes',
      offered: isOrdinary,
    },
    {
      id: 'button_ratesandcharges',
      icon: matPayments,
      label: words.button_label_ratesandcharges,
      dialog: 'rates',
      offered: isOrdinary,
    },
    {
      id: 'div_stockmanagement_stocklocations',
      icon: matWarehouse,
      label: 'Stock Locations',
      dialog: 'stocklocations',
      offered: isLive,
    },
    {
      id: 'div_stockmanagement_viewstock',
      icon: matInventory2,
      label: 'View Job Stock',
      dialog: 'jobstock',
      offered: isLive,
    },
    {
      id: 'button_signatures',
      icon: matDraw,
      label: words.button_label_signatures,
      to: 'job-signatures',
      offered: isOrdinary,
    },
  ]
  return all.filter(({ offered = true }) => offered)
}
