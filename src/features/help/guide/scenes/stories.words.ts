/*
 * Explains how stories are taken, published, watched and deleted, and sets them apart from the
 * round videos of a chat. The entries follow that order in one constant scene, and `control`
 * receives the Russian text before the English one throughout. The limits that the texts mention
 * are only words here and are not read from the code that applies them.
 */
import { control } from '../control.words';
import type { GuideScene } from '../guide-scene';

/**
 * The 24 hours stand in the subtitle and in the entry on adding a story, in both languages, so a
 * new duration means four edits. The 60 seconds of a round video stand in its detail alone. Quoted
 * names such as «Моя история» and “My story” must stay a pair that `t` translates into each other,
 * or the test of the help texts fails for a scene in `guideScenes`.
 */
export const stories: GuideScene = {
  id: 'stories',
  title: ['Истории', 'Stories'],
  subtitle: ['Моменты на 24 часа и круглые видео', 'Moments for 24 hours, and round videos'],
  controls: [
    control(
      'story-camera',
      'photo',
      ['Снять историю', 'Take a story'],
      [
        'Картинка в зелёном круге на вкладке «Близкие» открывает камеру. Снимите фото или видео или выберите готовое из галереи.',
        'The picture in the green circle on the “Your people” tab opens the camera. Take a photo or video, or choose one from your gallery.',
      ],
    ),
    control(
      'story-publish',
      'plus',
      ['Добавить историю', 'Add story'],
      [
        'Кнопка вверху справа, когда снимок готов. Историю 24 часа видят все ваши контакты, кроме заблокированных.',
        'The button at the top right, once the photo or video is ready. All your contacts except blocked ones can see the story for 24 hours.',
      ],
    ),
    control(
      'story-view',
      'eye',
      ['Истории близких', 'Your people’s stories'],
      [
        'Если у близкого есть истории, вокруг его фото видно кольцо. Откройте чат с ним и коснитесь фото вверху.',
        'When someone has stories, there is a ring around their photo. Open the chat with them and tap the photo at the top.',
      ],
    ),
    control(
      'story-delete',
      'trash',
      ['Удалить историю', 'Delete a story'],
      [
        'Откройте камеру историй и коснитесь вверху «Моя история». Корзина внизу удалит ту, которую вы видите.',
        'Open the story camera and tap “My story” at the top. The bin at the bottom deletes the one you see.',
      ],
    ),
    control(
      'round-video',
      'reel',
      ['Круглое видео', 'Round video'],
      [
        'До 60 секунд, и только для открытого чата: в историях его нет. Его записывает круг с красной дугой рядом с микрофоном.',
        'Up to 60 seconds, and only for the open chat: it isn’t a story. The circle with a red arc by the microphone records it.',
      ],
    ),
  ],
};
