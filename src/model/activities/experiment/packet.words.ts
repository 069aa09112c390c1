/** What stands before the packets. Readers compare it character for character. */
export const experimentWords = {
  tools: {
    things: 'Вещи говорят · Things speak',
    surprise: 'Соучастники · Co-conspirators',
    help: 'Марн помогут · Our people help',
    worlds: 'Два мира · Two worlds',
    planb: 'Карманный план Б · Pocket plan B',
    cook: 'Готовим рядом · Cooking together',
  },
  action: '🌱 Действие вместе · Together activity',
  deleted: '🌱 Удалённое действие · Deleted activity',
};

/** What the app calls by another name than those texts, which can't change any more. */
export const renamedTools: ReadonlyMap<string, string> = new Map([
  ['Соучастники', 'Сговорились'],
  ['Марн помогут', 'Наши помогут'],
]);
