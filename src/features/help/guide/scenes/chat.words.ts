/*
 * Describes the seven controls of an open chat as plain data. Nothing here draws or calls
 * anything: the diagram takes the titles and icons, and the card below it adds the gesture and
 * detail. The message and the ticks bring a gesture of their own, the first shared as
 * HOLD_MESSAGE, the second saying that there is nothing to tap.
 */
import { control, HOLD_MESSAGE } from '../control.words';
import type { GuideScene } from '../guide-scene';

/**
 * The order is the numbering, and the layout for this scene goes by number: 1 and 2 form the
 * header, 3 has a whole row, and 4 to 7 stand in the conversation panel. Moving a control
 * therefore moves it in the diagram too, and an eighth would need a place in the layout. This
 * scene is the one the guide opens with, and the test of the guide expects seven controls here,
 * with “Name at the top” as the first.
 */
export const chat: GuideScene = {
  id: 'chat',
  title: ['Переписка', 'Conversation'],
  subtitle: ['Что есть в открытом чате', 'What you find in an open chat'],
  controls: [
    control(
      'profile',
      'people',
      ['Имя вверху чата', 'Name at the top'],
      [
        'Открывает карточку контакта: там можно подписать его по-своему, добавить в избранное и выключить его звук. В общем чате открывает участников и настройки.',
        'Opens the contact’s card, where you can give them a name of your own, add them to your favourites and mute them. In a group it opens the members and settings.',
      ],
    ),
    control(
      'call',
      'video',
      ['Камера и трубка', 'Camera and phone'],
      [
        'Камера начинает видеозвонок, трубка — аудиозвонок. Они есть только в личных чатах. Если кнопки бледные, позвонить сейчас нельзя.',
        'The camera starts a video call, the phone an audio call. They are only in chats with one person. While they are pale, you can’t call.',
      ],
    ),
    control(
      'envelope',
      'envelope',
      ['Конверт под именем', 'Envelope below the name'],
      [
        'Здесь ждёт конверт от близкого, который вы ещё не открыли. Коснитесь его. Если конвертов несколько, сначала откроется их список.',
        'An envelope from this person that you haven’t opened yet waits here. Tap it. If there are several, their list opens first.',
      ],
    ),
    control(
      'message',
      'chat',
      ['Сообщение', 'A message'],
      [
        'Удерживайте сообщение, и появятся реакции и меню: «Ответить», «Копировать текст», «Переслать», «Выбрать», «Удалить».',
        'Hold a message, and reactions appear with a menu: “Reply”, “Copy text”, “Forward”, “Select”, “Delete”.',
      ],
      HOLD_MESSAGE,
    ),
    control(
      'reply',
      'reply',
      ['Ответить', 'Reply'],
      [
        'Выберите «Ответить» в меню сообщения, и оно встанет над полем ввода. В чате касание такой цитаты ведёт к исходному сообщению.',
        'Choose “Reply” in a message’s menu, and the message is quoted above the input field. In the chat, a tap on a quote leads to the original message.',
      ],
    ),
    control(
      'receipt',
      'doubleCheck',
      ['Галочки', 'Ticks'],
      [
        'Часы: сообщение ждёт отправки. Одна жёлтая галочка: его получил сервер. Одна бледно-зелёная: доставлено. Две зелёные: прочитано.',
        'A clock: the message is waiting to be sent. One yellow tick: the server has it. One pale green tick: delivered. Two green ticks: read.',
      ],
      ['Ничего нажимать не нужно', 'Nothing to tap'],
    ),
    control(
      'bottom',
      'chatBottom',
      ['Стрелка вниз', 'Down arrow'],
      [
        'Появляется, когда вы листаете старые сообщения. Возвращает к последним.',
        'Appears while you look through older messages. Takes you back to the latest ones.',
      ],
    ),
  ],
};
