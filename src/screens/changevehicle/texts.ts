/**
 * Holds the English wording of the vehicle change screen under the section name changevehicle. The
 * warnings are told apart by outcome: `warning_changekept` is for a change that the device keeps
 * although the server refused it, `warning_notchanged` for one that was dropped altogether.
 */
export const changeVehicleTexts = {
  section: 'changevehicle',
  english: {
    text_pagename: 'Change Vehicle',
    label_jobdetails: 'Job Details',
    text_currentvehicle: 'Current Vehicle',
    text_chosenvehicle: 'Chosen Vehicle',
    label_fleet: 'Fleet',
    label_registrationnum: 'Registration number',
    label_fleetnumber: 'Fleet number',
    label_front: 'Front',
    button_findvehicle: 'Find Vehicle...',
    button_accept: 'Accept',
    text_areyousure_changevehicle: 'Are you sure you wish to change to this vehicle?',
    warning_selectvehicle: 'Please choose a vehicle.',
    warning_changekept:
      'The server has not taken the change yet. It is kept on this device and will be sent with the job.',
    warning_notchanged:
      'The job keeps its present vehicle: the server could not take the change. Please try again later.',
    warning_notcreated: 'The vehicle could not be created. Please try again.',
  },
}
