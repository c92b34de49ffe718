import { vi } from 'vitest'
import { ProcessUploadQueue } from '@/upload/pass'
import { forgetSignOfLife } from '@/upload/reach'

/** Sends all that waits, as each upload does: it asks anew whether the server is there. */
export async function upload() {
  forgetSignOfLife()
  await ProcessUploadQueue(async () => true)
}

/** The server gets the jobs, but its answers do not arrive. */
export async function uploadWithoutAnswer() {
  const { fetch } = globalThis
  vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
    const answer = await fetch(address, init)
    if (address.includes('/TabletAPI/CompleteOrPauseJob')) throw new TypeError('Failed to fetch')
    return answer
  })
  await upload()
  vi.stubGlobal('fetch', fetch)
}
