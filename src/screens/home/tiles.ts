import {
  matAdd,
  matAssignment,
  matChecklist,
  matInventory2,
  matLogout,
  matPause,
  matSettings,
  matTaskAlt,
  matTripOrigin,
} from '@quasar/extras/material-icons'
import type { ScreenName } from '@/device/page'
import type { Counters } from './counters'

interface Badge {
  id: string
  count: 'casings' | 'completed' | 'fleetAudits' | 'onHold' | 'toDo' | 'unsent'
  /** Of what waits on the device. */
  waits?: true
  /** Whether it was counted without the server. */
  offline?: 'onHoldOffline' | 'toDoOffline'
}

interface Tile {
  /** The screen that it opens, or what it does here. */
  name: ScreenName | 'logout'
  /** A key of the texts, or English in all languages. */
  label: string
  icon: string
  look?: 'next' | 'aside'
  /** Only for vans whose stock the warehouse knows. */
  liveStock?: true
  badges?: Badge[]
}

export const tiles: Tile[] = [
  {
    name: 'completedjobs',
    label: 'label_completedjobs',
    icon: matTaskAlt,
    badges: [
      { id: 'label_completedjobscounter', count: 'completed' },
      { id: 'label_completedunprocessedjobscounter', count: 'unsent', waits: true },
    ],
  },
  {
    name: 'jobsonhold',
    label: 'label_jobsonhold',
    icon: matPause,
    badges: [{ id: 'label_jobsonholdcounter', count: 'onHold', offline: 'onHoldOffline' }],
  },
  {
    name: 'jobstodo',
    label: 'label_jobstodo',
    icon: matAssignment,
    look: 'next',
    badges: [{ id: 'label_jobstodocounter', count: 'toDo', offline: 'toDoOffline' }],
  },
  { name: 'newjob', label: 'label_newjob', icon: matAdd },
  {
    name: 'fleetaudithome',
    label: 'label_fleetaudit',
    icon: matChecklist,
    badges: [{ id: 'label_fleetauditcounter', count: 'fleetAudits', offline: 'onHoldOffline' }],
  },
  { name: 'stockmanagement', label: 'Stock Management', icon: matInventory2, liveStock: true },
  {
    name: 'casingmanagement',
    label: 'Casing Management',
    icon: matTripOrigin,
    liveStock: true,
    badges: [{ id: 'label_casingcounter', count: 'casings' }],
  },
  { name: 'settings', label: 'label_settings', icon: matSettings, look: 'aside' },
  { name: 'logout', label: 'label_logout', icon: matLogout, look: 'aside' },
]

export const badgesOf = ({ badges = [] }: Tile, counters: Counters) =>
  badges.flatMap(({ id, count, waits, offline }) =>
    counters[count] > 0
      ? [
          {
            id,
            count: counters[count],
            look: waits ? ('waits' as const) : offline && counters[offline] ? ('offline' as const) : undefined,
          },
        ]
      : [],
  )
