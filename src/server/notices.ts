/*
 * Builds, when the module loads, the calls that tell the server how far the upload queue and the
 * data download have come, and one that asks a yes-or-no question, whose answer Boolean turns into
 * true or false.
 */
import { endpoint } from './endpoint'

const notice = (path: string, location: string) => endpoint<unknown>(`/TabletAPI/${path}`, ['apicommon', location])

export const AlertKorvel_QueueUploadStart = notice('UpdateTabletQueueStartDate', 'AlertKorvel_QueueUploadStart')
export const AlertKorvel_QueueUploadEnd = notice('UpdateTabletQueueEndDate', 'AlertKorvel_QueueUploadEnd')
export const AlertKorvel_DataCacheComplete = notice('NotifyDataDownloadComplete', 'AlertKorvel_DataCacheComplete')
export const AlertKorvel_DataCacheDeclined = notice('NotifyDataDownloadDeclined', 'AlertKorvel_DataCacheDeclined')

/** Asks whether the office wants all held items to be sent. */
export const CheckForRemoteUploadQueueRelease = endpoint<boolean>(
  '/TabletAPI/QueueUnlockStatus',
  ['apicommon', 'CheckForRemoteUploadQueueRelease'],
  { take: Boolean },
)
