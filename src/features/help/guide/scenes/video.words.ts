/*
 * Names the buttons of a video call and says what each press does, from hiding the buttons to
 * ending the call. The scene is constant data: `control` gets an id, a picture name and two pairs
 * of texts for each entry, Russian before English. Several buttons switch something back and
 * forth, and their details tell both presses, so that nobody is left with a hidden or silent call.
 */
import { control } from '../control.words';
import type { GuideScene } from '../guide-scene';

/**
 * The id says what the entry is about, while the picture may show what a press leads to: `mute`
 * goes with `micOff`, and `camera` with `videoOff`. The two are therefore not interchangeable. In
 * the entry on sound, the title of the panel and the name of its choice are both quoted, so both
 * have to match the labels on the screen in Russian and in English; a reworded label in the call
 * needs the same change here.
 */
export const video: GuideScene = {
  id: 'video',
  title: ['Видеозвонок', 'Video call'],
  subtitle: ['Кнопки во время разговора', 'The buttons during a call'],
  controls: [
    control(
      'stage',
      'video',
      ['Видео собеседника', 'The other person’s video'],
      [
        'Коснитесь видео, чтобы убрать кнопки с экрана. Ещё одно касание вернёт их.',
        'Tap the video to hide the buttons. Another tap brings them back.',
      ],
    ),
    control(
      'minimize',
      'fullscreenExit',
      ['Свернуть', 'Minimise'],
      [
        'Стрелка вверху слева сворачивает звонок в маленькое окно, и можно дальше переписываться в Rivu. Коснитесь окна, чтобы вернуться к звонку.',
        'The arrow at the top left turns the call into a small window, so you can go on chatting in Vodudi. Tap the window to return to the call.',
      ],
    ),
    control(
      'fit',
      'fullscreen',
      ['Размер видео', 'Video size'],
      [
        'Показывает видео целиком. Следующее нажатие снова заполнит им весь экран.',
        'Shows the whole picture. The next tap lets it fill the screen again.',
      ],
    ),
    control(
      'sound',
      'speaker',
      ['Звук', 'Sound'],
      [
        'Динамик вверху справа открывает «Звук видеозвонка». «Куда выводить звук» переключает между динамиком и звуком у уха, если устройство это позволяет.',
        'The speaker at the top right opens “Video call sound”. “Choose where the sound plays” switches between speaker and earpiece, if your device allows it.',
      ],
    ),
    control(
      'mute',
      'micOff',
      ['Микрофон', 'Microphone'],
      [
        'Выключает ваш микрофон: собеседник вас не слышит. Следующее нажатие включит его.',
        'Turns your microphone off: the other person can’t hear you. The next tap turns it on.',
      ],
    ),
    control(
      'camera',
      'videoOff',
      ['Камера', 'Camera'],
      [
        'Выключает вашу камеру и включает её снова. Маленькое окно с вашим видео можно передвинуть пальцем.',
        'Turns your camera off, and on again. You can move the small window with your own video.',
      ],
    ),
    control(
      'flip',
      'switchCamera',
      ['Повернуть', 'Flip'],
      ['Переключает между передней и задней камерой.', 'Switches between the front and the back camera.'],
    ),
    control('hangup', 'hangup', ['Завершить', 'End'], ['Завершает звонок.', 'Ends the call.']),
  ],
};
