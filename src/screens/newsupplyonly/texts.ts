export const newSupplyOnlyTexts = {
  section: 'newjob_supplyonly',
  english: {
    text_pageheader: 'New Supply Only Job',
    label_input_location: 'Location:',
    label_fleet: 'Fleet Name',
    select_fleet_placeholder: 'Find fleet...',
    button_startjob: 'Start Job',
    warning_notallfieldsentered: 'Not all mandatory fields have been entered.',
  },
}
