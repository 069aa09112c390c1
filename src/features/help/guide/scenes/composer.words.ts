/*
 * Describes writing and sending in a chat, with a last control that depends on the device. Three
 * versions of that control explain how documents are sent, and documentWay picks one when the
 * module is loaded. The other six are the same everywhere.
 */
import { type DocumentWay, documentWay } from '@/platform/document-way';
import { helpCopy } from '../../texts/help-copy';
import { control } from '../control.words';
import type { GuideControl, GuideScene } from '../guide-scene';

/**
 * Takes the two texts of a pair as separate arguments, the Russian one first; the type allows
 * neither more nor fewer. The id is 'share' here as well, so the control keeps its id whichever
 * way the device has. The ids stay unique because a scene receives only one of the versions.
 */
const documents = (...detail: GuideControl['detail']) => control('share', 'file', ['Документы', 'Documents'], detail);

/** On each device as it is there. */
export const shareControls: { readonly [way in DocumentWay]: GuideControl } = {
  share: control(
    'share',
    'forward',
    ['Из других приложений', 'From other apps'],
    [
      'Так отправляют и документы. Откройте файл, фото или ссылку в другом приложении, нажмите там «Поделиться», выберите Rivu и чат.',
      'This is also how you send documents. Open the file, photo or link in another app, tap “Share” there, then choose this app and a chat.',
    ],
  ),
  'all-files': documents(
    helpCopy.documentsAllFiles,
    'Documents are under + → “Gallery”, too: let the window in which you choose photos and videos show all files.',
  ),
  none: documents(
    helpCopy.documentsNone,
    'In Safari, and on an iPhone or iPad, a document can only go into an envelope: “Together → Open when you need it”.',
  ),
};

/**
 * The order gives the numbers that the layout uses: 3 and 7 stand together in the panel for
 * attachments, 1 has a whole row, and 2, 4, 5 and 6 share the row of four. The control for
 * documents must therefore stay seventh. There is a version for each DocumentWay, as the type of
 * shareControls demands, so the scene has seven controls on every device.
 */
export const composer: GuideScene = {
  id: 'composer',
  title: ['Текст и вложения', 'Text and attachments'],
  subtitle: ['Как написать и что приложить', 'How to write, and what you can add'],
  controls: [
    control(
      'text',
      'chat',
      ['Поле сообщения', 'Message field'],
      [
        'Коснитесь поля, напишите сообщение и нажмите стрелку. Смайлики без слов будут в чате крупнее.',
        'Tap the field, write your message and tap the arrow. Emoji without words appear larger in the chat.',
      ],
    ),
    control(
      'attach',
      'plus',
      ['Кнопка +', 'The + button'],
      [
        '«Галерея» прикрепляет фото и видео, «Контакты» — карточку человека. В личном чате здесь ещё «Местоположение» и «Вместе».',
        '“Gallery” adds photos and videos, “Contacts” somebody’s card. In a chat with one person, “Location” and “Together” are here too.',
      ],
    ),
    control(
      'gallery',
      'photo',
      ['Галерея', 'Gallery'],
      [
        'Перед отправкой видно всё, что вы выбрали, и к каждому фото и видео можно добавить подпись. «Чистая копия» закрывает на фото то, чего другим видеть не нужно.',
        'Before you send, you see all that you have chosen, and each photo or video can have a caption. “Clean copy” covers what others shouldn’t see in a photo.',
      ],
    ),
    control(
      'emoji',
      'smile',
      ['Смайлики', 'Emoji'],
      [
        'Открывает смайлики. Тот, которого вы коснётесь, добавится к сообщению.',
        'Opens the emoji. The one you tap is added to your message.',
      ],
    ),
    control(
      'reel',
      'reel',
      ['Круглое видео', 'Round video'],
      [
        'Круг с красной дугой записывает круглое видео до 60 секунд. Он виден, пока поле сообщения пустое.',
        'The circle with a red arc records a round video of up to 60 seconds. It is there while the message field is empty.',
      ],
    ),
    control(
      'send',
      'send',
      ['Стрелка', 'Arrow'],
      [
        'Отправляет сообщение. Пока поле пустое, на её месте микрофон. Если сообщение не ушло, нажмите под ним «Повторить отправку».',
        'Sends your message. While the field is empty, the microphone is in its place. If a message didn’t go out, tap “Send again” below it.',
      ],
    ),
    shareControls[documentWay],
  ],
};
