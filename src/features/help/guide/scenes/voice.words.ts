/*
 * Teaches voice messages in the order in which people meet them: recording, going on without
 * holding, pausing, sending or discarding, and then listening. The early entries build on each
 * other, since the arrow for sending is described as something that appears during a pause. Like
 * the other scenes it holds only fixed pairs of Russian and English texts.
 */
import { control } from '../control.words';
import type { GuideScene } from '../guide-scene';

/**
 * The first three entries pass a fifth argument, a pair that names the movement of the finger,
 * because holding, sliding away and lifting are easily confused; the remaining ones are described
 * without it. There are two ways to pause, and the texts keep them apart: lifting the finger while
 * holding, and a tap once the recording goes on by itself. The speeds 1×, 1.5× and 2× are typed
 * into both languages and have to follow the player by hand.
 */
export const voice: GuideScene = {
  id: 'voice',
  title: ['Голосовые', 'Voice messages'],
  subtitle: ['Записать, остановиться, отправить', 'Record, pause and send'],
  controls: [
    control(
      'record',
      'mic',
      ['Микрофон', 'Microphone'],
      [
        'Удерживайте микрофон и говорите. Он виден, пока поле сообщения пустое.',
        'Hold the microphone and speak. It is there while the message field is empty.',
      ],
      ['Нажать и удерживать', 'Press and hold'],
    ),
    control(
      'handsfree',
      'swipeRight',
      ['Без рук', 'Hands-free'],
      [
        'Не отпуская микрофон, уведите палец в сторону: запись продолжится сама. Касание микрофона поставит её на паузу.',
        'Without letting go of the microphone, slide your finger away: the recording goes on by itself. A tap on the microphone pauses it.',
      ],
      ['Увести палец в сторону', 'Slide your finger away'],
    ),
    control(
      'pause',
      'micOff',
      ['Пауза', 'Pause'],
      [
        'Отпустите палец на микрофоне, и запись встанет на паузу. Снова удерживайте микрофон, чтобы продолжить.',
        'Lift your finger on the microphone, and the recording pauses. Hold the microphone again to go on.',
      ],
      ['Отпустить палец', 'Lift your finger'],
    ),
    control(
      'voice-send',
      'send',
      ['Отправить', 'Send'],
      [
        'Во время паузы рядом с микрофоном появляется стрелка. Она отправляет запись.',
        'During a pause, an arrow appears by the microphone. It sends the recording.',
      ],
    ),
    control(
      'discard',
      'close',
      ['Крестик', 'Cross'],
      [
        'Стоит слева, пока запись не отправлена. Удаляет её насовсем.',
        'Is on the left until the recording is sent. Deletes it for good.',
      ],
    ),
    control(
      'play',
      'play',
      ['Слушать', 'Listen'],
      [
        'Включает сообщение и ставит его на паузу. Касание волны перематывает к этому месту.',
        'Plays the message, and pauses it. A tap on the wave takes you to that place.',
      ],
    ),
    control(
      'speed',
      'more',
      ['Скорость', 'Speed'],
      [
        'Число рядом с волной меняет скорость по кругу: 1×, 1.5×, 2×.',
        'The number beside the wave changes the speed in turn: 1×, 1.5×, 2×.',
      ],
    ),
  ],
};
