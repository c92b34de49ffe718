/** What the app itself says around the screens. */
export const shellTexts = {
  section: 'app',
  english: {
    failed: 'That did not work. Please try again.',
    notopened: 'This screen could not be opened.',
    openelsewhere: 'Brenlow is already open in another window. Please close it there, then try again.',
    tryagain: 'Try again',
    camera_none: 'The camera can not be used here.',
    camera_choose: 'Choose a picture',
    camera_take: 'Take the photo',
    camera_unreadable: 'This picture can not be read. Please choose another.',
    scan_point: 'Hold the code in front of the camera',
    scan_type: 'Or type the code',
  },
}
