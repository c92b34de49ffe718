/** What the app itself says, in any screen. */
export const shellTexts = {
  section: 'app',
  english: {
    failed: 'That did not work. Please try again.',
    notopened: 'This screen could not be opened.',
    openelsewhere: 'Brenlow is already open in another window. Please close it there, then try again.',
    nostorage: 'This window may not store anything. Please open Brenlow in a window that is not private.',
    unfitbrowser: "This browser can not keep the app's data. Please update it, or open Brenlow in another one.",
    nothttps: 'Brenlow can keep its data only if its address begins with https. Please open it at that address.',
    storagelost:
      'The browser has deleted what this window had stored, as it does with private windows. Please use a window that is not private.',
    storagefull:
      'The storage of this device is full, so nothing more can be saved. Please delete photos or apps that you do not need, but not Brenlow: it holds work that has not been sent yet. If there is still room, close Brenlow and open it again.',
    startanew: 'Start anew',
    tryagain: 'Try again',
    camera_none: 'The camera can not be used here.',
    camera_choose: 'Choose a picture',
    camera_open: 'Open the camera app',
    camera_take: 'Take the photo',
    camera_unreadable: 'This picture can not be read. Please try another.',
    scan_point: 'Hold the code in front of the camera',
    scan_type: 'Or type the code',
  },
}
