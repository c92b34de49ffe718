/** The texts of the dialogs in which a vehicle is found or entered. */
export const vehicleTexts = {
  section: 'changevehicle',
  english: {
    button_findvehicle_new: 'Find Vehicle',
    label_search_searchby_heading: 'Search By',
    label_search_searchby_regnumber: 'Registration Number',
    label_search_searchby_fleet: 'Fleet Number',
    label_regorfleetsearch: 'Registration Number/Fleet Number',
    warning_mustbeentered: 'A regstration or fleet number must be selected',
    warning_inputcannotbelessthan: 'Input cannot be less than 2 characters',
    warning_vehiclenotfound:
      'Unable to find vehicles matching the registration provided. Please search for a valid registration or create a new vehicle...',
    warning_thisfleet: 'Please ensure that the vehicle you are searching for exists against fleet',
    text_vehiclecontract: 'Who holds the contract for the vehicle you are servicing?',
    label_reg: 'Registration',
    label_fleetnum: 'Fleet Number',
    label_search_fleet: 'Fleet',
    button_noneoftheabove: 'None of the Above',
    button_newvehicle: 'New Vehicle...',

    text_newvehicle_header: 'Create New Vehicle',
    label_regnumber: 'Registration Number:',
    label_fleetnumber: 'Fleet Number',
    label_newvehicle_make: 'Make',
    label_newvehicle_istrailer: 'is Trailer?',
    warning_noregorfleetnumberentered: 'Either a registration or fleet number must be entered',
  },
}
