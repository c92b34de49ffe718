/**
 * Holds the English wording of the quick inspection, for its own page and for its use within a
 * fleet audit, whose keys begin with 'fleetaudit.'. The narrow set repeats five of the table
 * headings under the same section and the same keys, so a key renamed in one set has to be renamed
 * in the other. The last set covers the sending of the job and the warning that no work was done.
 */
export const quickInspectTexts = {
  section: 'quick_inspection',
  english: {
    text_pagename: 'Quick Inspection',
    table_heading_wheelposition: 'Wheel position',
    table_heading_treaddepthouter: 'Tread depth outer',
    table_heading_treaddepthmiddle: 'Tread depth middle',
    table_heading_treaddepthinner: 'Tread depth inner',
    table_heading_pressure: 'Pressure',
    table_heading_followupworkrequired: 'Follow up work required?',
    table_heading_comments: 'Comments',
    warning_atleastonetreaddepth: 'At least one tread depth must be entered per position.',
    'fleetaudit.text_pagename_fleetauditmode': 'Quick Inspection (Fleet Audit Mode)',
    'fleetaudit.button_addaxleconfig': 'Add Axle Config',
    'fleetaudit.button_editaxleconfig': 'Edit Axle Config',
    'fleetaudit.button_pause': 'Pause',
    'fleetaudit.button_complete': 'Complete',
    'fleetaudit.language_areyousure_cancelaudit':
      'Are you sure you wish to cancel this audit? This action cannot be undone.',
    'fleetaudit.language_areyousure_pauseaudit': 'Are you sure you wish to suspend this audit?',
    'fleetaudit.language_areyousure_completeaudit':
      'Are you sure you wish to complete this audit? You will be unable to edit this audit once complete.',
    'fleetaudit.dimmer_cancelaudit': 'Cancelling job...',
    'fleetaudit.dimmer_pauseaudit': 'Pausing Audit...',
  },
}

/** The words that a phone shows in the place of those above. */
export const narrowTexts = {
  section: 'quick_inspection',
  english: {
    table_heading_wheelposition: 'Wheel Position',
    table_heading_treaddepthouter: 'Tread Depth Outer',
    table_heading_treaddepthmiddle: 'Tread Depth Middle',
    table_heading_treaddepthinner: 'Tread Depth Inner',
    table_heading_followupworkrequired: 'Follow Up Work Required?',
  },
}

/**
 * These belong to the section 'vehicle_details' and not to that of the inspection, so they are
 * kept as a set of their own.
 */
export const jobTexts = {
  section: 'vehicle_details',
  english: {
    loader_pageloader: 'Sending job...',
    warning_oncomplete_noworkitems: 'At least one work item must be completed!',
  },
}
