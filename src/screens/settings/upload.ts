import { page } from '@/device/page'
import { session } from '@/device/stores'
import { duringUpload, UploadCachedData } from '@/upload/run'
import { CheckIfAutoUploadAllowed } from '@/upload/timer'

/** The fitter can leave the screen meanwhile: the run ends with the session, and where uploads may disturb his work. */
const mayGoOn = async () => session.get('sessiontoken') !== null && CheckIfAutoUploadAllowed(page.value.screen)

/** Without the timer, and so also where that is switched off. */
export const uploadNow = () => duringUpload(() => UploadCachedData(mayGoOn))
