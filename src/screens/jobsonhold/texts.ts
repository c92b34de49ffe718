/**
 * Holds the English texts of the list of jobs on hold, keyed by name under its section;
 * jobtype_individualinspection replaces the type in rows marked as individual inspections.
 */
export const jobsOnHoldTexts = {
  section: 'jobsonhold',
  english: {
    text_pageheader: 'Jobs On Hold',
    table_heading_id: 'Job Id',
    table_heading_type: 'Type',
    table_heading_fleet: 'Fleet',
    table_heading_vehicle: 'Vehicle',
    table_heading_lastupdated: 'Last Synced',
    button_resume: 'Resume',
    warning_jobnolongerallocated: 'You are not authorised to access this job.',
    warning_unabletodownloaddetails: 'Unable to download job details at this time - please try again later...',
    jobtype_individualinspection: 'Fleet Audit (Individual Inspection)',
  },
}
