/** What stands around the controls of the guide, in Russian and English. */
export const phrases = {
  introduction: [
    'Выберите раздел и нажмите на любой элемент схемы. Под ним появится объяснение. Здесь можно спокойно познакомиться с управлением — это учебный пример.',
    'Choose a section and tap any control in the diagram. Its explanation appears below. This is a practice guide, so you can explore safely.',
  ],
  note: ['Схема управления · расположение зависит от устройства', 'Control diagram · layout varies by device'],
  step: ['ЭЛЕМЕНТ {n} ИЗ {count}', 'CONTROL {n} OF {count}'],
  back: ['Назад', 'Back'],
  previous: ['Предыдущий элемент', 'Previous control'],
  next: ['Дальше', 'Next'],
  following: ['Следующий элемент', 'Next control'],
  tabs: ['Нижнее меню', 'Bottom navigation'],
  conversation: ['Переписка', 'Conversation'],
  review: ['Проверьте вложение перед отправкой', 'Review attachments before sending'],
  recording: ['Запись → пауза → отправка', 'Record → pause → send'],
  received: ['Полученное голосовое', 'Received voice message'],
  groupMessage: ['Сообщение в группе', 'A group message'],
} as const;
