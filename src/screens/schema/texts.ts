/**
 * Supplies the English wording of the axle diagram screen, from its labels to the messages for a
 * missing axle, a failed update and an axle that still has work.
 */
export const schemaTexts = {
  section: 'schema',
  english: {
    text_pagename: 'Axle Diagram',
    heading_axle_axle: 'Axle',
    label_axle_axle: 'Axle:',
    label_axle_numberofwheels: 'Number of Tires:',
    heading_axlepreview: 'Preview:',
    table_schema_header: 'Front',
    language_axleconfig_mustcontain: 'Axle config must contain at least one axle.',
    language_axleconfig_failedtoupdate: 'Failed to update the axle configuration for this vehicle.',
    warning_unabletoremoveaxle:
      'Unable to remove axle. One or more jobs have been found with work allocated to this axle.',
  },
}
