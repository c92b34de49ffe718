/**
 * Holds the English texts for the photos of a job, under dotted keys.
 */
export const jobPhotosTexts = {
  section: 'jobphotos',
  english: {
    'page_content.text_pagename': 'Photos',
    'page_content.table_heading_date': 'Date',
    'page_content.table_heading_image': 'Image',
    'page_content.text_nophotos': 'No photos yet',
  },
}
