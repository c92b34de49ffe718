import { session } from '@/device/stores'
import { duringUpload, UploadCachedData } from '@/upload/run'
import { CheckIfAutoUploadAllowed } from '@/upload/timer'

/** A run that the fitter has left the screen of goes on, but for where uploads may disturb his work, and after the session. */
const goesOn = async () => session.get('sessiontoken') !== null && CheckIfAutoUploadAllowed(session.get('currentPage') ?? '')

/** Without the timer, and so also where that is switched off. */
export const uploadNow = () => duringUpload(() => UploadCachedData(goesOn))
