import { session } from '@/device/stores'

/** Which features the company uses. A missing flag means no. */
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

/** The settings of the session. A screen reads them once, as it opens. */
export const companySettings = () => JSON.parse(session.get('KorvelCompanySettings') ?? '{}') as CompanySettings

/** Both the company and the fitter's location must have live stock. */
export const usesLiveStock = ({ CompanyHasLiveStock, LocationHasLiveStock }: CompanySettings) =>
  CompanyHasLiveStock === true && LocationHasLiveStock === true
