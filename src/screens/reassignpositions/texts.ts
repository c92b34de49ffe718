/**
 * Holds the English wording for moving work items to other wheels: the table's headings, the two
 * choices that are no wheel, and the warning about a wheel that is given twice. That warning is
 * split into two texts, so both parts must be changed together.
 */
export const reassignTexts = {
  section: 'reassign_positions',
  english: {
    text_pagename: 'Reassign Wheel Positions',
    table_workitems_heading_type: 'Type',
    table_workitems_heading_size: 'Size',
    table_workitems_heading_brand: 'Brand',
    table_workitems_heading_pattern: 'Pattern',
    table_workitems_heading_servicessupplied: 'Services supplied',
    table_workitems_heading_goodssupplied: 'Goods supplied',
    table_workitems_heading_wheelposition: 'Wheel Position',
    translation_wheelPosition: 'Wheel position',
    translation_wheelPositions_delete: 'DELETE',
    translation_wheelPositions_unassigned: 'UNASSIGNED',
    translation_warning_duplicates_part1: 'Each wheel position may only have one item assigned to it!',
    translation_warning_duplicates_part2: 'Please ensure each position is only assigned once.',
  },
}
