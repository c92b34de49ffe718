/**
 * Holds the English wording of the job list, its dialogs and the fitter's status, split into one
 * exported object per use. Each object pairs a `section` with a flat map from key to text. The
 * dots are part of the key: 'page_content.button_startjob' is a single property, not a path
 * through nested objects. TypeScript infers the keys from these literals, so renaming one changes
 * the exported type. The `${jobId}` in the warning stands in ordinary quotes, so JavaScript does
 * not fill it in; it stays in the text as a placeholder and must keep its exact spelling when the
 * wording changes.
 */
export const jobsToDoTexts = {
  section: 'jobstodo',
  english: {
    'page_content.text_pagename': 'Jobs To Do',
    'page_content.dimmer_text_rejectingjobs': 'Rejecting jobs...',
    'page_content.table_heading_id': 'Job Id',
    'page_content.table_heading_type': 'Type',
    'page_content.table_heading_location': 'Location',
    'page_content.table_heading_customerdetails': 'Customer Details',
    'page_content.table_heading_scheduleddate': 'Scheduled Date',
    'page_content.table_heading_details': 'Details',
    'page_content.button_jobdetails': 'Details',
    'page_content.button_startjob': 'Start',
    'page_content.warning_jobnolongerallocated': 'This job (VantroID: ${jobId}) is no longer allocated to you.',
    'page_content.warning_unabletodownloadjobdetails':
      'Unable to download job details at this time - please try again later...',
    'page_content.warning_vehicledoesnotexist': 'The vehicle associated with this job does not exist.',
    'page_content.button_acceptselected': 'Accept all selected',
    'page_content.button_rejectselected': 'Reject all selected',
    'modal_userstatus.text_title': 'User Status',
  },
}

/** There are two dialogs, one for work on a vehicle and one for supply-only jobs. */
export const jobDetailsTexts = {
  section: 'jobstodo',
  english: {
    'modal_details.text_details_heading_breakdown': 'Breakdown',
    'modal_details.text_details_heading_scheduledwork': 'Scheduled Work',
    'modal_details.label_details_fleetname': 'Fleet',
    'modal_details.label_details_regnumber': 'Registration Number',
    'modal_details.table_heading_details_wheelposition': 'Wheel Position',
    'modal_details.table_heading_details_type': 'Tyre',
    'modal_details.table_heading_details_size': 'Size',
    'modal_details.table_heading_details_brand': 'Brand',
    'modal_details.table_heading_details_pattern': 'Pattern',
    'modal_details.table_heading_details_servicessupplied': 'Services supplied',
    'modal_details.table_heading_details_goodssupplied': 'Goods supplied',
    'modal_details.table_heading_details_comments': 'Comments',
    'modal_details.button_details_acceptjob': 'Accept',
    'modal_details.button_details_rejectjob': 'Reject',
    'modal_supplyonly_details.text_supplyonly_header': 'Supply Only',
    'modal_supplyonly_details.label_supplyonly_customer': 'Customer',
    'modal_supplyonly_details.table_heading_supplyonly_size': 'Size',
    'modal_supplyonly_details.table_heading_supplyonly_brand': 'Brand',
    'modal_supplyonly_details.table_heading_supplyonly_pattern': 'Pattern',
    'modal_supplyonly_details.table_heading_supplyonly_quantity': 'Quantity',
    'modal_supplyonly_details.table_heading_supplyonly_serialnumber': 'Serial number',
    'modal_supplyonly_details.button_supplyonly_acceptjob': 'Accept',
    'modal_supplyonly_details.button_supplyonly_rejectjob': 'Reject',
  },
}

/**
 * Unlike the other objects here, this one belongs to the section 'vehicle_details', and its key
 * has no prefix before a dot. Moving the entry into one of the 'jobstodo' maps would therefore
 * change both the section and the form of key it is found under.
 */
export const vehicleChangeTexts = {
  section: 'vehicle_details',
  english: { button_changevehicle: 'Choose Different Vehicle' },
}

/**
 * The title 'modal_userstatus.text_title' is also in `jobsToDoTexts`, under the same section and
 * with the same wording, so a change to one has to be made in the other to keep them equal.
 * Arrival and completion each have a full heading and a shorter subheader with keys of their own.
 * The two warnings about time differ as well: one is for an entry that is not a valid time, the
 * other for a valid time that has already passed.
 */
export const fitterStatusTexts = {
  section: 'jobstodo',
  english: {
    'modal_userstatus.text_title': 'User Status',
    'modal_userstatus.text_eta': 'Estimated Time of Arrival to Job Site',
    'modal_userstatus.text_eta_subheader': 'Estimated Time of Arrival',
    'modal_userstatus.button_sendeta': 'Send ETA Status Update',
    'modal_userstatus.button_sendarrival': 'Send Arrived on Site Status Update',
    'modal_userstatus.button_sendestcompletion': 'Send Estimated Completion Time',
    'modal_userstatus.text_updateeta': 'Update Estimated Time of Arrival',
    'modal_userstatus.text_arrived': 'Arrived at Job Site',
    'modal_userstatus.text_estcompletion': 'Estimated Job Completion Time',
    'modal_userstatus.text_estcompletion_subheader': 'Estimated Time of Completion',
    'modal_userstatus.placeholder_etadelayreason': 'ETA Delay Reason',
    'modal_userstatus.placeholder_etacomment': 'Comment...',
    'modal_userstatus.placeholder_additionalcomments': 'Additional Comments',
    'modal_userstatus.placeholder_estcompletion_comment': 'Comments',
    'modal_userstatus.warning_choosevalidtime': 'Please enter a valid time',
    'modal_userstatus.warning_cannotbeearlier': 'Cannot be earlier than now',
    'modal_userstatus.warning_mustbeentered': 'A reason must be given',
  },
}
