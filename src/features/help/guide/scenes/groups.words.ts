/*
 * Describes the controls of a group, from creating one to deleting a message in it. It is data
 * only: the guide numbers the controls by their order and shows the detail of the chosen one.
 */
import { control } from '../control.words';
import type { GuideScene } from '../guide-scene';

/**
 * Numbers 1 and 2 concern the group itself and share the first row. Numbers 3 to 5 concern a
 * message and stand in the panel with the caption for it, so a new control in between would shift
 * the others across that border. With five controls, this scene is shorter than most positions
 * reached elsewhere allow for, such as the seventh of the chat.
 */
export const groups: GuideScene = {
  id: 'groups',
  title: ['Общие чаты', 'Groups'],
  subtitle: ['Один разговор на несколько человек', 'One conversation for several people'],
  controls: [
    control(
      'create',
      'plus',
      ['Новый чат', 'New group'],
      [
        'На вкладке «Общие чаты» нажмите +, дайте чату название, выберите людей и нажмите «Создать чат».',
        'On the “Groups” tab, tap +, name the group, choose people and tap “Create group”.',
      ],
    ),
    control(
      'group-card',
      'people',
      ['Название чата', 'Name of the group'],
      [
        'Касание названия вверху открывает участников и тех, кто в сети, обложку и описание. Администраторы добавляют и удаляют здесь людей.',
        'A tap on the name at the top shows the members and who is online, the cover and the description. Administrators add and remove people here.',
      ],
    ),
    control(
      'reaction',
      'heart',
      ['Реакция', 'Reaction'],
      [
        'Коснитесь реакции под сообщением, чтобы увидеть, кто её поставил.',
        'Tap a reaction below a message to see who chose it.',
      ],
    ),
    control(
      'read',
      'doubleCheck',
      ['Кто прочитал', 'Who’s read it'],
      ['Удерживайте сообщение и выберите «Кто прочитал».', 'Hold a message and choose “Who’s read it”.'],
    ),
    control(
      'group-delete',
      'trash',
      ['Удалить', 'Delete'],
      [
        'Удерживайте сообщение и выберите «Удалить». «Удалить у меня» убирает любое сообщение, «Удалить у всех» — только ваше, пока его не прочитали все.',
        'Hold a message and choose “Delete”. “Delete for me” removes any message, “Delete for everyone” only your own, until everyone has read it.',
      ],
    ),
  ],
};
