/** What the app itself says around the screens. */
export const english = {
  failed: 'That did not work. Please try again.',
  notopened: 'This screen could not be opened.',
  openelsewhere: 'Brenlow is already open in another window. Please close it there, then try again.',
  tryagain: 'Try again',
  camera_none: 'The camera can not be used here. Please choose a picture.',
  camera_choose: 'Choose a picture',
  camera_take: 'Take the photo',
  scan_type: 'Or type the code',
}
