/** Events that were begun with an early example say more than is true of their chat. */
const shortened = new Map([
  ['Завтра до 10:00. Получателя в этом чате нет.', 'Завтра до 10:00.'],
  ['Tomorrow before 10 am. The recipient is not in this chat.', 'Tomorrow before 10 am.'],
  ['Morgen vor 10 Uhr. Die beschenkte Person ist nicht in diesem Chat.', 'Morgen vor 10 Uhr.'],
  ['Demain avant 10 h. Le destinataire n’est pas dans cette discussion.', 'Demain avant 10 h.'],
  ['Domani prima delle 10. Il destinatario non è in questa chat.', 'Domani prima delle 10.'],
]);

/** The note of an event as people get to read it. */
export const surpriseNoteForDisplay = (note: string): string => shortened.get(note) ?? note;
