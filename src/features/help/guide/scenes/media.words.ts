/*
 * Puts into words what people can do with photos, videos, files and links in a chat, as one scene
 * of the guide. Each `control(...)` call makes one entry from fixed texts, and `media` gathers
 * them in the order of the list. Nothing is worked out here: the texts come in pairs, Russian
 * first and English second, and `guideCopy` is later given a pair and a language.
 */
import { control, HOLD_MESSAGE } from '../control.words';
import type { GuideScene } from '../guide-scene';

/**
 * Words in «…» and “…” are taken for names of buttons by help-texts.test.ts, for the scenes in
 * `guideScenes`. «Переслать чистую копию» therefore has to be a text that `t` knows, and the
 * English has to quote exactly what `t` makes of it. `HOLD_MESSAGE` goes with the photo menu
 * alone, because that is the one entry here that begins with holding.
 */
export const media: GuideScene = {
  id: 'media',
  title: ['Фото и файлы', 'Photos and files'],
  subtitle: ['Посмотреть, сохранить, переслать', 'View, save and forward'],
  controls: [
    control(
      'open-media',
      'photo',
      ['Фото или видео', 'Photo or video'],
      [
        'Касание открывает его на весь экран. Кнопка в середине видео включает его прямо в чате.',
        'A tap opens it full screen. The button in the middle of a video plays it right there in the chat.',
      ],
    ),
    control(
      'media-menu',
      'more',
      ['Меню фото', 'Photo menu'],
      [
        'Удерживайте фото или видео, чтобы переслать, сохранить или удалить его. Под ⋮ в углу фото есть ещё «Переслать чистую копию»: на ней можно закрыть личное.',
        'Hold a photo or video to forward, save or delete it. The ⋮ in the corner of a photo also has “Forward a clean copy”, on which you can cover what is private.',
      ],
      HOLD_MESSAGE,
    ),
    control(
      'file',
      'file',
      ['Файл', 'File'],
      [
        'Касание предлагает приложения, которым можно передать файл, чтобы открыть его. В браузере файл сохраняется.',
        'A tap offers the apps that you can hand the file to, to open it. In a browser, the file is saved.',
      ],
    ),
    control(
      'link',
      'link',
      ['Ссылка', 'Link'],
      ['Открывается в браузере вашего устройства.', 'Opens in your device’s browser.'],
    ),
    control(
      'original',
      'eye',
      ['HD', 'HD'],
      [
        'Эта кнопка стоит перед отправкой рядом с выбранным фото. С ней фото уйдёт без сжатия, а видео — в высоком качестве.',
        'This button is beside a photo that you are about to send. With it, the photo goes out at full size, and a video in high quality.',
      ],
    ),
  ],
};
