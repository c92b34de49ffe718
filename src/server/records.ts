/** The reference records as the server sends them. */

export interface TyreBrand { id: number; name: string }
/**
 * Both the short form and the brand may be missing, so neither can serve as a key.
 */
export interface TyrePattern { id: number; pattern: string; pattern_Short: string | null; tireBrandId: number | null }
export interface TyreSize { id: number; size: string; sizeKey_2: string | null }

export interface TyreProduct {
  Id: number
  /** Brand, pattern and size ids, load index, speed rating, remould and obsolete. */
  b: number; p: number; s: number; l: string; v: string; r: boolean; o: boolean
  Ipc: string | null
}

/**
 * FleetName must be text here, whereas the Fleet in pulls.ts also admits null. Under strict null
 * checks this type therefore fits where that one is expected, but not the other way round.
 */
export interface Fleet {
  FleetId: number; FleetName: string; FleetCode: string | null; CompanyId: number; Active: boolean; OnStop: boolean
  CreateFollowUpJobs: boolean; ThirdPartyFleetId: number | null; VehicleCreationAllowed: boolean
}

/**
 * Of the dates in these records, CreatedDate is one that cannot be null.
 */
export interface FleetLocation {
  FleetLocationId: number; Address1: string | null; Address2: string | null; City: string | null; CompanyId: number
  CountryId: number; CountryName: string | null; County: string | null; CreatedBy: number; CreatedDate: string
  LocationName: string | null; Postcode: string | null; TelephoneNumber: string | null; FleetId: number | null
}

/**
 * The lower-case first letters follow the JSON of this answer. OwnCompany has capitals, so the two
 * types are not interchangeable.
 */
export interface ConnectedCompany { companyId: number; companyName: string }
export interface OwnCompany { CompanyId: number; CompanyName: string }

/**
 * The dates are text and each can be null, so a comparison has to deal with the missing ones
 * first.
 */
export interface Policy {
  PolicyId: number; FleetId: number; PolicyName: string | null; PolicyContent: string | null
  LastModifiedDate: string | null; StartDate: string | null; EndDate: string | null; CompanyId: number
}
/**
 * Carries three numeric ids, which the compiler cannot tell apart, so take care not to swap them.
 */
export interface PolicyFleetLink { PolicyMapId: number; PolicyId: number; FleetId: number }

/**
 * Extended by the records whose text comes in several languages. A new language for all of them
 * belongs here, and one for a single list in that list's own type, as with RejectionType.
 */
export interface Described {
  Description: string | null; Description_de: string | null; Description_es: string | null; Description_fr: string | null
  Description_se: string | null; Description_it: string | null
}
export interface WorkItemType extends Described { WorkTypeId: number; ClassificationId: number }
export interface RemovalReason extends Described { RemovalReasonIndexId: number }
export interface CasingDestination extends Described { CasingDestinationId: number }
export interface RejectionType extends Described {
  RejectionTypeId: number; AllowsComment?: boolean; Description_cz: string | null; Description_pl: string | null
}

/**
 * Has one Description that cannot be null and does not extend Described, so there is no
 * translation to choose from.
 */
export interface JobType { JobTypeId: number; Description: string }
export interface StatusReason { ReasonId: number; ReasonName: string; AssociatedStatusTypeId: number }
/**
 * Reading an unlisted column gives text or a number as far as the compiler knows, even if the row
 * lacks that column.
 */
export type VehicleType = { VehicleTypeId: number; VehicleTypeName: string } & Record<string, string | number>
export interface ExtensionType { ExtensionTypeId: number; ExtensionType: string }

/**
 * A null ParentQuestionId marks a question that has no parent.
 */
export interface RiskAssessmentQuestion {
  RiskAssessmentQuestionId: number; Content: string; Type: number; IsMandatory: boolean; IsYesValid: boolean
  IsNoValid: boolean; ParentQuestionId: number | null
}
export interface RiskAssessmentQuestionJobType { RiskAssessmentQuestionId: number; JobTypeId: number }

/**
 * TyreCondition and SiteCondition share the field Condition. Only the differing names of their ids
 * stop the compiler from accepting one for the other.
 */
export interface TyreCondition { KorvelTyreConditionId: number; Condition: string }
export interface DamageReason { KorvelDamageReasonId: number; Reason: string }
export interface SiteCondition { KorvelSiteConditionId: number; Condition: string }
export interface WorkPriority { WorkPriorityId: number; Name: string }
export interface RepairType { KorvelRepairTypeId: number; RepairType: string }
export interface FollowUpWorkOption { KorvelFollowUpWorkOptionId: number; Name: string }
