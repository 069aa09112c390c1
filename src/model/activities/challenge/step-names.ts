/** What steps are called in the chat list, quotes and notices. These words travel before the packets, so they can't change any more. */
export const stepNames = {
  launch: 'Приглашение в челендж',
  entry: 'Участие в челендже',
  example: 'Пример челенджа',
};
