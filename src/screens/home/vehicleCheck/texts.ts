/**
 * Holds the English headings, column titles and placeholder for the vehicle check, under section
 * 'home'.
 */
export const vehicleCheckTexts = {
  section: 'home',
  english: {
    text_startofdayquestions: 'Start of Day',
    text_endofdayquestions: 'End of Day',
    column_answeryesorno: 'Yes/No',
    column_answertext: 'Answer Text',
    column_imagedisplay: 'Image',
    placeholder_answertext: 'Answer Text',
  },
}
