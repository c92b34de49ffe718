import { sql } from 'kysely'
import { database, type Queries } from '@/database/connection'
import { failure, timedFailure, type Failure } from '@/database/log'
import { allDecoded, one, raw } from '@/database/query'
import { textAsSent, requiredId, wholeWriter, requiredText, textOr } from '@/database/rows'
import type { TableName } from '@/database/schema/schema'
import { flagOf, wholeNumber, type Id } from '@/database/text'
import type {
  DamageReason,
  ExtensionType,
  FollowUpWorkOption,
  RejectionType,
  RepairType,
  SiteCondition,
  TyreCondition,
  WorkPriority,
} from '@/server/pulls'

// Short lists of the server from which the fitter picks. Each download replaces the whole list.

export const CacheSiteConditions = wholeWriter({
  location: 'CacheSiteConditions',
  table: 'cache_siteconditions',
  columns: ['id', 'conditionText'],
  deleteFailure: failure('CacheSiteConditions', 'Unable to delete site conditions', 201),
  row: (condition: SiteCondition) => [requiredId(condition.KorvelSiteConditionId), requiredText(condition.Condition)],
})
export const CacheTyreConditions = wholeWriter({
  location: 'CacheTyreConditions',
  table: 'cache_tyreconditions',
  columns: ['id', 'conditionText'],
  deleteFailure: failure('CacheTyreConditions', 'Unable to delete tyre conditions', 201),
  row: (condition: TyreCondition) => [requiredId(condition.KorvelTyreConditionId), requiredText(condition.Condition)],
})
export const CacheDamageReasons = wholeWriter({
  location: 'CacheDamageReasons',
  table: 'cache_damagereasons',
  columns: ['id', 'damageReason'],
  deleteFailure: failure('CacheDamageReasons', 'Unable to delete damage reasons', 201),
  row: (reason: DamageReason) => [requiredId(reason.KorvelDamageReasonId), requiredText(reason.Reason)],
})
export const CacheRepairTypes = wholeWriter({
  location: 'CacheRepairTypes',
  table: 'cache_repairtypes',
  columns: ['id', 'repairType'],
  deleteFailure: failure('CacheRepairTypes', 'Unable to delete repair types', 201),
  row: (type: RepairType) => [requiredId(type.KorvelRepairTypeId), requiredText(type.RepairType)],
})
export const CacheWorkPriorities = wholeWriter({
  location: 'CacheWorkPriorities',
  table: 'cache_workpriority',
  columns: ['id', 'priority'],
  deleteFailure: failure('CacheWorkPriorities', 'Unable to delete work priorities', 201),
  row: (priority: WorkPriority) => [requiredId(priority.WorkPriorityId), textAsSent(priority.Name)],
})

export const CacheFollowUpWorkOptions = wholeWriter({
  location: 'CacheFollowUpWorkOptions',
  table: 'cache_followupworkoptions',
  columns: ['id', 'followUpWork'],
  deleteFailure: timedFailure('CacheFollowUpWorkOptions', 'Failed to delete followup work options'),
  storeFailure: timedFailure('CacheFollowUpWorkOptions', 'Failed to insert followup work options'),
  row: (option: FollowUpWorkOption) => [requiredId(option.KorvelFollowUpWorkOptionId), textAsSent(option.Name)],
})

export const UpdateCache_ExtensionTypes = wholeWriter({
  location: 'UpdateCache_ExtensionTypes',
  table: 'cache_extensions',
  columns: ['extensionTypeId', 'extensionType'],
  row: (type: ExtensionType) => [requiredId(type.ExtensionTypeId), requiredText(type.ExtensionType)],
})
export const UpdateCache_RejectionReasons = wholeWriter({
  location: 'UpdateCache_RejectionReasons',
  table: 'cache_rejectionreasons',
  columns: [
    'rejectionid',
    'description',
    'allowscomment',
    'description_de',
    'description_fr',
    'description_es',
    'description_it',
    'description_se',
    'description_cz',
    'description_pl',
  ],
  row: (reason: RejectionType) => [
    requiredId(reason.RejectionTypeId),
    textOr(reason.Description, ''),
    flagOf(reason.AllowsComment),
    ...(['de', 'fr', 'es', 'it', 'se', 'cz', 'pl'] as const).map(language =>
      textOr(reason[`Description_${language}`], ''),
    ),
  ],
})

/** Gives the operation that reads a list in the server's order. */
const listReader =
  <Column extends string>(table: TableName, column: Column, failure: Failure) =>
  (on: Queries = database) =>
    allDecoded(
      raw(
        sql<
          { id: number } & Record<Column, string>
        >`select id, ${sql.ref(column)} from ${sql.table(table)} order by rowid`,
        on,
      ),
      failure,
    )

export const GetTabletSiteConditions = listReader(
  'cache_siteconditions',
  'conditionText',
  failure('GetTabletSiteConditionss', 'Failed to get site conditions', 201),
)
export const GetTabletTyreConditions = listReader(
  'cache_tyreconditions',
  'conditionText',
  failure('GetTabletTyreConditions', 'Failed to get tyre conditions', 201),
)
export const GetTabletDamageReasons = listReader(
  'cache_damagereasons',
  'damageReason',
  failure('GetTabletDamageReasons', 'Failed to get tyre damage reasons', 201),
)
export const GetTabletRepairTypes = listReader(
  'cache_repairtypes',
  'repairType',
  failure('GetTabletRepairTypes', 'Failed to get tyre repair types', 201),
)
export const GetWorkPriorities = listReader(
  'cache_workpriority',
  'priority',
  timedFailure('GetWorkPriorities', 'Failed to get work priorities'),
)
export const GetFollowUpWorkOptions = listReader(
  'cache_followupworkoptions',
  'followUpWork',
  timedFailure('GetFollowUpWork', 'Failed to get followup work options'),
)

/** Gives the operation that finds a row by its id. Its text stays encoded, since only the upload uses it. */
const rowReader =
  <Column extends string>(table: TableName, column: Column, failure: (key: Id) => Failure) =>
  async (key: Id, on: Queries = database) => {
    const number = wholeNumber(key)
    if (number === null) return null
    const row = sql<
      { id: number } & Record<Column, string>
    >`select id, ${sql.ref(column)} from ${sql.table(table)} where id = ${number}`
    return one(raw(row, on), failure(key))
  }

export const GetTabletDamageReasonById = rowReader('cache_damagereasons', 'damageReason', key =>
  failure('GetTabletRepairReasonById', `Failed to get tyre damage reason for ID ${key}`, 201),
)
export const GetTabletRepairTypeById = rowReader('cache_repairtypes', 'repairType', key =>
  failure('GetTabletRepairTypeById', `Failed to get tyre repair type for ID ${key}`, 201),
)
export const GetWorkPriorityById = rowReader('cache_workpriority', 'priority', key =>
  timedFailure('GetWorkPriorityById', `Failed to get work priority for id ${key}`),
)

const followUpWork = rowReader('cache_followupworkoptions', 'followUpWork', () =>
  timedFailure('GetTabletFollowUpWorkOptionById', 'Failed to get followup work options'),
)

/** Gives only the text. */
export const GetTabletFollowUpWorkOptionById = async (key: Id, on: Queries = database) =>
  (await followUpWork(key, on))?.followUpWork ?? null

export const GetTabletExtensionTypes = (on: Queries = database) =>
  allDecoded(
    on
      .selectFrom('cache_extensions')
      .selectAll()
      .orderBy(sql`rowid`),
    failure('GetTabletExtensionTypes', 'Unable to get extension types', 201),
  )

type Language = '' | '_de' | '_fr' | '_es' | '_it' | '_se' | '_cz' | '_pl'

export const GetTabletRejectionReasons = (language: Language = '', on: Queries = database) =>
  allDecoded(
    on
      .selectFrom('cache_rejectionreasons')
      .select(['rejectionid as reasonId', `description${language} as description`])
      .orderBy(sql`rowid`),
    failure('GetTabletRejectionReasons', 'Failed to get rejection reasons', 202),
  )

/** Tells whether the reason takes a comment, which it then needs. Null for an unknown reason. */
export async function GetRejectionReasonAllowCommentsFlagById(
  rejectionReasonId: Id,
  on: Queries = database,
): Promise<boolean | null> {
  const reason = on
    .selectFrom('cache_rejectionreasons')
    .select('allowscomment')
    .where('rejectionid', '=', wholeNumber(rejectionReasonId))
  const row = await one(reason, failure('GetRejectionReasonById', 'Failed to get rejection reasons', 202))
  return row && row.allowscomment === 'true'
}
