/** Words that many screens use. */
export const commonTexts = {
  section: 'common',
  english: { home: 'Home', yes: 'Yes', no: 'No' },
}
