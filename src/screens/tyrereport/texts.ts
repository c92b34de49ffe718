/** Other languages use the texts of the quick inspection, also for the title. */
export const tyreReportTexts = {
  section: 'quick_inspection',
  english: {
    text_pagename: 'Tyre Report',
    table_heading_wheelposition: 'Wheel position',
    table_heading_treaddepthinner: 'Tread depth Centre',
    table_heading_treaddepthmiddle: 'Tread depth middle',
    table_heading_treaddepthouter: 'Tread depth outer',
    table_heading_pressure: 'Pressure Before',
    table_heading_followupworkrequired: 'Follow up work required?',
    table_heading_comments: 'Comments',
  },
}

/** The words that a phone shows in the place of those above. */
export const narrowTexts = {
  section: 'quick_inspection',
  english: {
    table_heading_wheelposition: 'Wheel Position',
    table_heading_treaddepthinner: 'Tread Depth Centre',
    table_heading_treaddepthmiddle: 'Tread Depth Middle',
    table_heading_treaddepthouter: 'Tread Depth Outer',
    table_heading_followupworkrequired: 'Follow Up Work Required?',
  },
}
