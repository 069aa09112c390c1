/** What stands before the packets. Readers compare it character for character. */
export const handoffWords = {
  head: 'Передай дело · Handoff',
  /** Before the title of a bag that is quoted. */
  quote: 'Передай дело · ',
  deleted: '👜 Удалённое действие · Deleted action',
};
