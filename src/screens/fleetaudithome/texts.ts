/**
 * Holds the English wording of the fleet audit home screen as one constant: a section name and a
 * map from text key to wording, with no logic of its own. The warning about deletion carries a
 * line break inside its string, so whatever shows it has to keep that break for the question to
 * stand on its own line.
 */
export const fleetAuditHomeTexts = {
  section: 'fleetaudit_home',
  english: {
    text_pagename: 'Fleet Audit Home',
    heading_fleetaudits_todo: 'Fleet Audits To Do',
    heading_fleetaudits_onhold: 'Fleet Audits On Hold',
    label_newfleetaudit: 'New Fleet Audit',
    label_individualinspect: 'Inspect Individual Vehicle',
    column_fleetname: 'Fleet Name',
    column_location: 'Location',
    column_auditstatus: 'Audit Status',
    column_scheduleddate: 'Scheduled Date',
    language_areyousure_accept:
      'Are you sure you wish to accept and start this audit? Once accepted you will be unable to cancel/reject this job.',
    language_areyousure_reject:
      'Are you sure you wish to reject this audit? All inspections against this audit will also be rejected.',
    button_resume: 'Resume',
    loading_auditjobs: 'Loading Audit Jobs...',
    lang_paused: 'Paused',
    warning_deleteaudit:
      'This action will permanently delete all progress made on this fleet audit.\nDo you wish to continue?',
    loader_deleteaudit: 'Deleting Audit Session...',
    button_acceptandstart_audit: 'Accept and Start Audit',
    label_reasonforrejection: 'Reason',
    label_warning_reasonforrejection: 'A reason must be given',
    rejectjob_reject: 'Reject',
  },
}
