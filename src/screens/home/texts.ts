/**
 * Gives the English wording, by key, of the home screen's labels, sync status and tablet details,
 * and in a second object that of the sign-out. The tiles refer to these keys as plain strings, so
 * a renamed key has to be changed there too.
 */
export const homeTexts = {
  section: 'home',
  english: {
    label_completedjobs: 'Completed Jobs',
    label_jobsonhold: 'Jobs On Hold',
    label_jobstodo: 'Jobs To Do',
    label_newjob: 'Create New Job',
    label_fleetaudit: 'Fleet Audit',
    label_settings: 'Settings',
    label_logout: 'Sign Out',
    label_newjob_scheduledwork: 'Scheduled Work',
    label_newjob_supplyonly: 'Supply Only',
    label_newjob_breakdown: 'Breakdown',
    syncedstatus_synced: 'All data synced',
    syncedstatus_notsynced: 'Data on tablet not yet synced',
    syncedstatus_lastsynceddate: 'Last Upload Synced',
    syncedstatus_lastsynceddate_never: 'Never',
    tabletdetails_signedinas: 'Signed in as',
    tabletdetails_appversion: 'Version',
  },
}

/**
 * Belongs to the same section as homeTexts, and no key occurs in both.
 */
export const signOutTexts = {
  section: 'home',
  english: {
    text_logoutmessage: 'Are you sure you wish to sign out?',
    text_logout_datauploadmessage: 'This will upload any data on this device.',
    button_yeswithoutupload: 'Yes without upload',
    text_logoutunavailable_message: 'You cannot log out of the application with no available signal.',
  },
}
