/**
 * Holds the English wording for starting a new job, keyed by text name under the section 'newjob'.
 * The page header exists twice, for a breakdown and for scheduled work; the other texts name
 * neither kind.
 */
export const newJobTexts = {
  section: 'newjob',
  english: {
    text_pageheader_breakdown: 'New Breakdown',
    text_pageheader_scheduledwork: 'New Scheduled Work',
    label_location: 'Location:',
    label_heading_vehicle: 'Vehicle:',
    button_findvehicle_new: 'Find Vehicle...',
    warning_mustbeentered: 'A regstration or fleet number must be selected',
    label_fleet: 'Fleet',
    label_regnumber: 'Registration number',
    label_fleetnumber: 'Fleet number',
    label_vehicletype: 'Vehicle Type',
    placeholder_vehicletype: 'Select Vehicle Type...',
    label_newvehicle_fleet: 'Fleet Name',
    placeholder_newvehicle_findfleet: 'Find fleet...',
    button_startjob: 'Start Job',
  },
}
