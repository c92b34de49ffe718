import { matBookmark, matCheck } from '@quasar/extras/material-icons'
import { computed, reactive, ref, shallowReactive } from 'vue'
import { isOver, logFault } from './actions'
import type { Screen } from './screen'

/** A column of a table, or a value on a card. */
export interface Column<Row> {
  /** Ends the heading's id, `table_heading_…`. A slot with this name can fill the cells. */
  name: string
  heading: string
  /** Its name on a card, if not the heading. With an empty one the value stands alone. */
  label?: string
  /** What is shown, and what searches and sorting go by. A column of buttons has none. */
  text?: (row: Row) => string
  /** What sorting goes by, if not the text. */
  sortedBy?: (row: Row) => string
  /**
   * The "title" heads a card, with the "count" beside it. A "loud" value stands out, an "id" is cut off if it is too
   * long, and "lines" keep their breaks.
   */
  look?: 'title' | 'count' | 'loud' | 'id' | 'lines'
  /** On a card it stands beside the title. A function says for which rows. */
  beside?: boolean | ((row: Row) => boolean)
  /**
   * On a card it stands on the last line, which takes the row's colour. If no column says so, the last two stand there.
   */
  below?: boolean
}

/** Gives the rows in which each typed word stands in some column. */
export function findRows<Row>(rows: readonly Row[], columns: readonly Column<Row>[], typed: string): readonly Row[] {
  const words = typed.toLowerCase().split(/\s+/)
  return rows.filter(row => {
    const rowText = columns
      .map(({ text }) => text?.(row))
      .join('\n')
      .toLowerCase()
    return words.every(word => rowText.includes(word))
  })
}

/** The signs of stock that stands out: set aside for a job, or used on it. */
export const markSigns = { allocated: matBookmark, added: matCheck }

/** How the fitter has sorted a list, and how far he has leafed through it. */
export interface ListView {
  order?: { by: string; down?: boolean }
  length: number
  page: number
}

/** Splits rows into pages, for a `ListPages` below them. If the open page no longer exists, the last one shows. */
export function usePages<Row>(
  rows: () => readonly Row[],
  lengths: readonly [number, ...number[]],
  first: Pick<ListView, 'length' | 'page'> = { length: lengths[0], page: 0 },
) {
  const length = ref(first.length)
  const page = ref(first.page)
  const count = computed(() => rows().length)
  const lastPage = computed(() => Math.max(0, Math.ceil(count.value / length.value) - 1))
  const open = computed(() => Math.min(page.value, lastPage.value))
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
  /** Reads the rows again. Those in sight stay until the new ones are there. */
  renew: () => Promise<void>
}

/** Makes a list of rows that are there already. */
export const readyList = <Row>(rows: readonly Row[]): List<Row> => ({
  rows,
  failed: false,
  load: async () => {},
  renew: async () => {},
})

/** Reads the rows of an `AppTable`, which also shows that they are being read or could not be. */
export function useList<Row>(screen: Pick<Screen, 'name'>, read: () => Promise<readonly Row[]>): List<Row> {
  let lastCall = 0
  const list: List<Row> = shallowReactive({
    rows: null,
    failed: false,
    async load() {
      list.rows = null
      await list.renew()
    },
    async renew() {
      const call = ++lastCall
      list.failed = false
      try {
        const rows = await read()
        // A slow answer must not replace that of a later call.
        if (call === lastCall) list.rows = rows
      } catch (error) {
        logFault(screen.name, 'list', error)
        if (call === lastCall) list.failed = !isOver(error)
      }
    },
  })
  return list
}
