import { matBookmark, matCheck } from '@quasar/extras/material-icons'
import { computed, reactive, ref, shallowReactive } from 'vue'
import { isOver, logFault } from './actions'
import type { Screen } from './screen'

/** A column of a list, or a line of its cards. */
export interface Column<Row> {
  /** Its heading is `table_heading_` and this, and its cells can be filled by the slot of this name. */
  name: string
  heading: string
  /** What a card calls it, where that is not the heading; an empty one leaves the value alone. */
  label?: string
  /** What is shown, searched and sorted. A column of buttons has none. */
  text?: (row: Row) => string
  /** What it is sorted by, where that is not its text. */
  sortedBy?: (row: Row) => string
  /**
   * The title heads a card, with the count beside it; what is loud stands out, an id is cut off where it is too long,
   * and a text keeps its lines.
   */
  look?: 'title' | 'count' | 'loud' | 'id' | 'lines'
  /** It stands right of the title of a card, of some rows or of all. */
  beside?: boolean | ((row: Row) => boolean)
  /** It stands on the last line of a card, which takes the row's colour. Without any these are the last two. */
  below?: boolean
}

/** The rows that have each word that was typed in some column. */
export function findRows<Row>(rows: readonly Row[], columns: readonly Column<Row>[], typed: string): readonly Row[] {
  const words = typed.toLowerCase().split(/\s+/)
  return rows.filter(row => {
    const said = columns
      .map(({ text }) => text?.(row))
      .join('\n')
      .toLowerCase()
    return words.every(word => said.includes(word))
  })
}

/** Rows that stand out for their job: set aside for it, or used on it. */
export const markSigns = { allocated: matBookmark, added: matCheck }

/** How the fitter has leafed through a list. */
export interface ListView {
  order?: { by: string; down?: boolean }
  length: number
  page: number
}

/** Leafs through rows, with `ListPages` below them; where they become fewer the last page is in sight. */
export function usePages<Row>(
  rows: () => readonly Row[],
  lengths: readonly [number, ...number[]],
  first: Pick<ListView, 'length' | 'page'> = { length: lengths[0], page: 0 },
) {
  const length = ref(first.length)
  const page = ref(first.page)
  const count = computed(() => rows().length)
  const open = computed(() => Math.max(0, Math.min(page.value, Math.ceil(count.value / length.value) - 1)))
  const shown = computed(() => rows().slice(open.value * length.value, (open.value + 1) * length.value))
  const leafTo = (next: number) => void (page.value = next)
  function changeLength(next: number) {
    length.value = next
    leafTo(0)
  }
  return reactive({ lengths, length, page, count, open, shown, leafTo, changeLength })
}
export type Pages = ReturnType<typeof usePages>

export interface List<Row> {
  /** Null while they are read. */
  rows: readonly Row[] | null
  failed: boolean
  load: () => Promise<void>
  /** Reads them anew; those in sight stay until then. */
  renew: () => Promise<void>
}

/** Rows that are here already. */
export const listed = <Row>(rows: readonly Row[]): List<Row> => ({
  rows,
  failed: false,
  load: async () => {},
  renew: async () => {},
})

/** The rows of an `AppTable`, which shows too that they are read, or that they could not be. */
export function useList<Row>(screen: Pick<Screen, 'name'>, read: () => Promise<readonly Row[]>): List<Row> {
  let last = 0
  const list: List<Row> = shallowReactive({
    rows: null,
    failed: false,
    async load() {
      list.rows = null
      await list.renew()
    },
    async renew() {
      const own = ++last
      list.failed = false
      try {
        const rows = await read()
        // A slow answer does not take the place of a later one.
        if (own === last) list.rows = rows
      } catch (error) {
        logFault(screen.name, 'list', error)
        if (own === last) list.failed = !isOver(error)
      }
    },
  })
  return list
}
