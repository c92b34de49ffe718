/*
 * Checks that trimming the log goes by date, not by insertion order.
 */
import { expect, test } from 'vitest'
import { rows } from '~test/database'
import { DeleteLogEntries_LimitToThousand } from './log'

test('the log keeps its newest 5000 entries', async () => {
  // Dates run from 8999 down to 3999, so the last row inserted goes.
  await rows(
    `insert into log (datetime) with recursive n(i) as (select 1 union all select i + 1 from n where i < 5001) select 9000 - i from n`,
  )
  await DeleteLogEntries_LimitToThousand()
  expect(await rows(`select count(*), min(datetime) from log`)).toEqual([[5000, 4000]])
})
