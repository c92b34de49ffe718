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
  counter: 'casings' | 'completed' | 'fleetAudits' | 'onHold' | 'toDo' | 'unsent'
  /** It counts what waits for upload. */
  isWaiting?: true
  /** The counter that tells whether the count was made without the server. */
  offlineFlag?: 'onHoldOffline' | 'toDoOffline'
}

interface Tile {
  /** The screen that the tile opens, unless it has an action of its own. */
  name: ScreenName | 'logout'
  /** A key of the texts, or an English text for all languages. */
  label: string
  icon: string
  look?: 'next' | 'aside'
  /** The tile shows only with live stock. */
  needsLiveStock?: true
  badges?: Badge[]
}

export const tiles: Tile[] = [
  {
    name: 'completedjobs',
    label: 'label_completedjobs',
    icon: matTaskAlt,
    badges: [
      { id: 'label_completedjobscounter', counter: 'completed' },
      { id: 'label_completedunprocessedjobscounter', counter: 'unsent', isWaiting: true },
    ],
  },
  {
    name: 'jobsonhold',
    label: 'label_jobsonhold',
    icon: matPause,
    badges: [{ id: 'label_jobsonholdcounter', counter: 'onHold', offlineFlag: 'onHoldOffline' }],
  },
  {
    name: 'jobstodo',
    label: 'label_jobstodo',
    icon: matAssignment,
    look: 'next',
    badges: [{ id: 'label_jobstodocounter', counter: 'toDo', offlineFlag: 'toDoOffline' }],
  },
  { name: 'newjob', label: 'label_newjob', icon: matAdd },
  {
    name: 'fleetaudithome',
    label: 'label_fleetaudit',
    icon: matChecklist,
    badges: [{ id: 'label_fleetauditcounter', counter: 'fleetAudits', offlineFlag: 'onHoldOffline' }],
  },
  { name: 'stockmanagement', label: 'Stock Manage\u00adment', icon: matInventory2, needsLiveStock: true },
  {
    name: 'casingmanagement',
    label: 'Casing Manage\u00adment',
    icon: matTripOrigin,
    needsLiveStock: true,
    badges: [{ id: 'label_casingcounter', counter: 'casings' }],
  },
  { name: 'settings', label: 'label_settings', icon: matSettings, look: 'aside' },
  { name: 'logout', label: 'label_logout', icon: matLogout, look: 'aside' },
]

function lookOf({ isWaiting, offlineFlag }: Badge, counters: Counters) {
  if (isWaiting) return 'waits'
  return offlineFlag && counters[offlineFlag] ? 'offline' : undefined
}

export const badgesOf = ({ badges = [] }: Tile, counters: Counters) =>
  badges
    .filter(({ counter }) => counters[counter] > 0)
    .map(badge => ({ id: badge.id, count: counters[badge.counter], look: lookOf(badge, counters) }))
