/** Words that many screens use. */
export const commonTexts = {
  section: 'common',
  english: {
    add: 'Add', back: 'Back', cancel: 'Cancel', clear: 'Clear', close: 'Close', delete: 'Delete', done: 'Done', home: 'Home', no: 'No', none: 'None',
    or: 'or', refresh: 'Refresh', save: 'Save', selectall: 'Select all', update: 'Edit', yes: 'Yes',
    uploadinprogress: 'Upload in progress...', uploadingitem: 'Uploading item', loadingjobs: 'Loading Jobs...',
  },
}
