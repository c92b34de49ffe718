/** The daily questions about the van. Each step settles once what it has shown has been dealt with, at once where nothing is due. */
export interface VehicleCheck {
  // In this order before the screen shows. It shows when they have settled, whatever comes of them.
  CheckEndOfDayCompletion: () => Promise<unknown>
  CheckUnsentAnswers: () => Promise<unknown>
  PopulateVehicleCheckList: () => Promise<unknown>
  /** Where the end of the day has questions; until the screen is left. */
  SetMidnightCheckInterval: (timeToElapse: number) => void
  /** Between the last upload and the log-out. */
  ShowEndOfDayQuestions: () => Promise<unknown>
}
