import { duringUpload, UploadCachedData } from '@/upload/run'
import { mayRequestedUploadGoOn } from '@/upload/timer'

/** Uploads at once, also where background uploads are switched off. */
export const uploadNow = () => duringUpload(() => UploadCachedData(mayRequestedUploadGoOn))
