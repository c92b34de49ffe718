export const regroovedTexts = { section: 'wheelposition', english: { label_regrooved: 'Is Regrooved?' } }

/** Another language has one word for both. */
export const saveTexts = { section: 'common', english: { save: 'Save and Complete' } }
