/** What stands before the packets. Readers compare it character for character. */
export const chooseTogetherWords = {
  choice: '🎯 Выберем вместе · Choose together',
  tokens: 'По 3 жетона каждому · 3 tokens each',
  vote: '🎯 Мой выбор · My choice',
  veto: 'Не подходит · Not possible: ',
  deleted: '🎯 Удалённый выбор · Deleted choice',
};
