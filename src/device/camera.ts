import { ask } from './prompts'

const width = 1280
const height = 720
const quality = 0.25

/** Gives a JPEG as a data URL, or null when the person cancels. */
export const TakePhoto = (source: 'Camera' | 'Gallery') => ask('photo', { source })

/** Gives a JPEG as a data URL, scaled down where the picture is too large. */
export function jpegOf(picture: ImageBitmap | HTMLVideoElement): string {
  const [fullWidth, fullHeight] =
    picture instanceof HTMLVideoElement ? [picture.videoWidth, picture.videoHeight] : [picture.width, picture.height]
  const scale = Math.min(1, width / fullWidth, height / fullHeight)
  const canvas = document.createElement('canvas')
  canvas.width = Math.round(fullWidth * scale)
  canvas.height = Math.round(fullHeight * scale)
  canvas.getContext('2d')!.drawImage(picture, 0, 0, canvas.width, canvas.height)
  return canvas.toDataURL('image/jpeg', quality)
}

/** Rejects where there is no camera or it may not be used. */
export const openCamera = () =>
  navigator.mediaDevices.getUserMedia({
    video: { facingMode: 'environment', width: { ideal: width }, height: { ideal: height } },
  })
