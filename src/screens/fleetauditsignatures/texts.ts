/** Other languages use the texts of a job's sign-off. */
export const auditSignaturesTexts = {
  section: 'jobsignatures',
  english: {
    'page_content.text_pagename': 'Fleet Audit Signatures',
    'page_content.label_fittersname': 'Auditor Name',
    'page_content.input_fittersname': 'Name',
    'page_content.label_fitterssig': 'Auditor signature',
    'page_content.label_warning_fitterssig': 'Must be Completed',
  },
}
