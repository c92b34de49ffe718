import { database, transaction, type Queries } from '@/database/connection'
import { currentJob } from './currentJob'

const isReading = (value: string | number | null) => value !== null && value !== '' && value !== 0 && value !== -1

/**
 * Stores the latest readings of these wheels. Each kind is looked up by itself: the pressure can come from one work
 * item and the tread depths from another.
 */
export const UpdateCurrentTyreDetails_All = (wheelPositions: readonly string[], on: Queries = database) =>
  transaction(async tx => {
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
    const latest = [...new Set(work.map(({ wheelposition }) => wheelposition))].map(wheelposition => {
      const here = work.filter(item => item.wheelposition === wheelposition)
      const reading = (column: keyof (typeof here)[number]) => here.map(item => item[column]).find(isReading)
      return {
        wheelposition,
        sizeid: reading('tyresizeid') ?? -1,
        brandid: reading('tyrebrandid') ?? -1,
        patternid: reading('tyrepatternid') ?? -1,
        pressure: reading('pressure') ?? -1,
        treaddepthouter: reading('treaddepthouter') ?? -1,
        treaddepthmiddle: reading('treaddepthmiddle') ?? -1,
        treaddepthinner: reading('treaddepthinner') ?? -1,
        serialnumber: reading('serialnumber') ?? '',
      }
    })
    await tx.deleteFrom('currentjob_latesttyrevalues').where('wheelposition', 'in', wheelPositions).execute()
    if (latest.length) await tx.insertInto('currentjob_latesttyrevalues').values(latest).execute()
  }, on)
