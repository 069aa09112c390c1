/** What stands before the packets. Readers compare it character for character. */
export const agreementWords = {
  plan: '🤝 Договорились · Agreement',
  version: 'Версия · Version ',
  confirm: '🤝 Согласен с этой версией · I agree to this version',
  withdraw: '↩ Отзываю согласие · I withdraw my agreement',
  deleted: '🤝 Удалённое действие · Deleted action',
};
