/** The texts that all lists share. */
export const tableTexts = {
  section: 'datatable_jobs',
  english: {
    sEmptyTable: 'There are no jobs available...',
    sZeroRecords: 'No matching records found',
    sSearch: 'Search:',
    sInfo: '_START_ to _END_ of _TOTAL_',
    sLengthMenu: 'Show _MENU_ entries',
    'oPaginate.sPrevious': 'Previous',
    'oPaginate.sNext': 'Next',
    'oAria.sSortAscending': ': activate to sort column ascending',
    'oAria.sSortDescending': ': activate to sort column descending',
  },
}
