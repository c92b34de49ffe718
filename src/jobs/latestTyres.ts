/*
 * Rebuilds the stored tyre values of the given wheels from the work of the current job. It reads
 * the work newest first, picks a value for each column, then replaces the rows, all in one
 * transaction so that a failure keeps the old ones.
 */
import { database, transaction, type Queries } from '@/database/connection'
import { currentJob } from './currentJob'

/**
 * Null, empty text, 0 and -1 all mean that nothing was read, so the search goes on to older work.
 */
const isReading = (value: string | number | null) => value !== null && value !== '' && value !== 0 && value !== -1

/**
 * Stores the latest readings of these wheels. Each kind is looked up by itself: the pressure can come from one work
 * item and the tread depths from another.
 */
export const UpdateCurrentTyreDetails_All = (wheelPositions: readonly string[], on: Queries = database) =>
  transaction(async tx => {
    // SQLite sorts null as the smallest value, so undated work comes last here and serves only
    // where dated work has no reading. The id settles equal dates.
    const work = await tx
      .selectFrom('workitems')
      .select([
        'wheelposition',
        'tyresizeid',
        'tyrebrandid',
        'tyrepatternid',
        'pressure',
        'treaddepthouter',
        'treaddepthmiddle',
        'treaddepthinner',
        'serialnumber',
      ])
      .where('jobid', '=', currentJob().id)
      .where('wheelposition', 'in', wheelPositions)
      .orderBy('completeddate', 'desc')
      .orderBy('id')
      .execute()
    // Wheels come from the work found, so one without work gets no new row.
    const latest = [...new Set(work.map(({ wheelposition }) => wheelposition))].map(wheelposition => {
      const workAtWheel = work.filter(item => item.wheelposition === wheelposition)
      const latestReading = (column: keyof (typeof workAtWheel)[number]) =>
        workAtWheel.map(item => item[column]).find(isReading)
      return {
        wheelposition,
        sizeid: latestReading('tyresizeid') ?? -1,
        brandid: latestReading('tyrebrandid') ?? -1,
        patternid: latestReading('tyrepatternid') ?? -1,
        pressure: latestReading('pressure') ?? -1,
        treaddepthouter: latestReading('treaddepthouter') ?? -1,
        treaddepthmiddle: latestReading('treaddepthmiddle') ?? -1,
        treaddepthinner: latestReading('treaddepthinner') ?? -1,
        serialnumber: latestReading('serialnumber') ?? '',
      }
    })
    // This clears the wheels asked for, not just those with work, so no old values remain at a
    // wheel without work.
    await tx.deleteFrom('currentjob_latesttyrevalues').where('wheelposition', 'in', wheelPositions).execute()
    // An insert without rows is not valid SQL.
    if (latest.length) await tx.insertInto('currentjob_latesttyrevalues').values(latest).execute()
  }, on)
