import { page } from '@/device/page'
import { session } from '@/device/stores'
import { duringUpload, UploadCachedData } from '@/upload/run'
import { CheckIfAutoUploadAllowed } from '@/upload/timer'

/**
 * The fitter can leave the screen while the upload runs. It ends when he signs out, or opens a screen under which no
 * uploads are allowed.
 */
const mayGoOn = async () => session.get('sessiontoken') !== null && CheckIfAutoUploadAllowed(page.value.screen)

/** Uploads at once, also where background uploads are switched off. */
export const uploadNow = () => duringUpload(() => UploadCachedData(mayGoOn))
