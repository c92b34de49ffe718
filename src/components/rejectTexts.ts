/** The texts of the question whether to reject a job. */
export const rejectTexts = {
  section: 'vehicle_details',
  english: {
    text_rejectmessage: 'Are you sure you wish to reject this job?',
    label_rejectjob_reasonforrejection: 'Reason',
    input_rejectjob_reasonforrejection: 'Reason',
    label_warning_rejectjob_reasonforrejection: 'A reason must be given',
    button_areyousure_rejectjob_reject: 'Reject',
  },
}
