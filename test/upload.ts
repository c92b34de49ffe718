import { ProcessUploadQueue } from '@/upload/pass'
import { forgetSignOfLife } from '@/upload/reach'

/** Sends all that waits, as each upload does: it asks anew whether the server is there. */
export async function upload() {
  forgetSignOfLife()
  await ProcessUploadQueue(async () => true)
}
