/** The texts that the sign-offs of jobs and audits share. */
export const signOffTexts = {
  section: 'jobsignatures',
  english: {
    'page_content.text_pagename': 'Signatures',
    'page_content.label_starttime': 'Start Time',
    'page_content.label_completedtime': 'Completed Time',
    'page_content.label_totalminutesworked': 'Total minutes worked',
    'page_content.label_totaltime_override': 'Override',
    'page_content.label_fittersname': "Fitter's name",
    'page_content.input_fittersname': 'Name',
    'page_content.label_fitterssig': "Fitter's signature",
    'page_content.label_warning_fitterssig': 'Must be Completed',
    'page_content.warning_notallfieldsentered': 'Not all mandatory fields have been entered',
    'page_content.text_areyousure_timecorrect': 'Total work time exceeds 3 hours. Is this correct?',
  },
}
