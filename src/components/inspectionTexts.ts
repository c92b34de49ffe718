export const regroovedTexts = { section: 'wheelposition', english: { label_regrooved: 'Is Regrooved?' } }

/** The other languages have the same word for this as for "Save". */
export const saveTexts = { section: 'common', english: { save: 'Save and Complete' } }

export const noAxlesTexts = {
  section: 'quick_inspection',
  english: { warning_noaxles: 'The axles of this vehicle are missing. Please add them first.' },
}
