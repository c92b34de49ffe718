import { session } from '@/device/stores'

/** What the company uses. A flag that is missing is off. */
export interface CompanySettings {
  CompanyHasLiveStock?: boolean
  LocationHasLiveStock?: boolean
  EnableStockChecks?: boolean
  AdditionalStatusUpdates?: boolean
  AdditionalPhotosEnabled?: boolean
  AdditionalPhotosMandatory?: boolean
  RiskAssessmentEnabled?: boolean
  EnableVehicleTypes?: boolean
  EnableGallery?: boolean
  TyreReportEnabled?: boolean
  RetorqueValidation?: boolean
  EnableAdditionalEmailDestinations?: boolean
  ShowQuestions_Start?: boolean
  ShowQuestions_End?: boolean
  DefaultVehicleTypeId?: number
}

/** Those of the present session. A screen reads them once, when it opens. */
export const companySettings = () => JSON.parse(session.get('KorvelCompanySettings') ?? '{}') as CompanySettings

/** Where one of the two has it alone, neither live stock nor what stands in for it is in use. */
export const usesLiveStock = ({ CompanyHasLiveStock, LocationHasLiveStock }: CompanySettings) =>
  CompanyHasLiveStock === true && LocationHasLiveStock === true
