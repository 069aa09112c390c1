/*
 * Describes what can be touched on the home screen, in seven controls. The guide shows them in a
 * diagram and explains them one at a time in the order of this list. Only the phone by a name has
 * a gesture of its own, a double tap; the others keep the default tap of control.
 */
import { control } from '../control.words';
import type { GuideScene } from '../guide-scene';

/**
 * The layout refers to these by number. The + button, second here, is drawn beside the brand,
 * above the contact's name, which comes first; 3 and 4 share the row of the name, and 5 to 7 stand
 * under the caption for the bottom navigation. A change of order has to be made in both places.
 * Titles may repeat across scenes, as “The + button” does in the composer, but ids may not: here
 * it is 'invite', there 'attach'. The scene comes first among the chips, though the guide opens
 * with the chat.
 */
export const home: GuideScene = {
  id: 'home',
  title: ['Главный экран', 'Home screen'],
  subtitle: ['Отсюда открывается всё остальное', 'Everything else opens from here'],
  controls: [
    control(
      'contact',
      'people',
      ['Имя контакта', 'A contact’s name'],
      [
        'Касание имени открывает личный чат. Значки у имени считают новые сообщения, голосовые и пропущенные звонки.',
        'Tap a name to open the chat with that person. The badges by the name count new messages, voice messages and missed calls.',
      ],
    ),
    control(
      'invite',
      'plus',
      ['Кнопка +', 'The + button'],
      [
        'Чтобы позвать близкого, нажмите + и выберите «Пригласить пользователя». Если код прислали вам, выберите «У меня есть код приглашения».',
        'To bring in someone close, tap + and choose “Invite someone”. If you were sent a code yourself, choose “I have an invitation code”.',
      ],
    ),
    control(
      'quick-call',
      'phone',
      ['Трубка у имени', 'Phone by a name'],
      [
        'Два коротких касания начинают аудиозвонок. Если трубку удерживать, запишется голосовое сообщение, и оно уйдёт, когда вы отпустите палец. В открытом чате трубка звонит с одного касания.',
        'Two quick taps start an audio call. If you hold the phone, it records a voice message, which is sent when you let go. Inside a chat, a single tap on the phone calls.',
      ],
      ['Двойное касание', 'Double tap'],
    ),
    control(
      'story',
      'photo',
      ['Картинка в зелёном круге', 'Picture in a green circle'],
      [
        'Открывает камеру для историй: каждую ваши контакты видят 24 часа. Кнопка появится, когда у вас будет хотя бы один контакт.',
        'Opens the camera for stories: your contacts can see each one for 24 hours. The button appears once you have at least one contact.',
      ],
    ),
    control(
      'calls-tab',
      'phone',
      ['Звонки', 'Calls'],
      [
        'Список звонков; кнопка в строке перезванивает. Число на вкладке — пропущенные звонки, которых вы ещё не видели.',
        'The list of your calls; the button in a row calls back. The number on the tab counts missed calls that you haven’t seen yet.',
      ],
    ),
    control(
      'groups-tab',
      'chat',
      ['Общие чаты', 'Groups'],
      [
        'Чаты на несколько человек. Число на вкладке считает в них непрочитанные сообщения.',
        'Chats with several people. The number on the tab counts their unread messages.',
      ],
    ),
    control(
      'settings-tab',
      'settings',
      ['Настройки', 'Settings'],
      [
        'Профиль, темы, звук, безопасность и помощь. В самом низу написано, какая версия приложения у вас стоит.',
        'Profile, themes, sound, security and help. At the very bottom you can read which version of the app you have.',
      ],
    ),
  ],
};
