/** Words that many screens use. */
export const commonTexts = {
  section: 'common',
  english: {
    add: 'Add', back: 'Back', close: 'Close', home: 'Home', yes: 'Yes', no: 'No', cancel: 'Cancel',
    uploadinprogress: 'Upload in progress...', uploadingitem: 'Uploading item',
  },
}
