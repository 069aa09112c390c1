/*
 * Introduces the envelopes and the other things that two people can do together, starting with the
 * way there from a personal chat. The first entry covers the whole menu, and those after it go
 * into the envelopes. All of it is fixed text in Russian and English, handed to `control` pair by
 * pair.
 */
import { control } from '../control.words';
import type { GuideScene } from '../guide-scene';

/**
 * Labels are compared with their repeats by the test of the help texts. The first detail quotes
 * «Вместе» twice, among five quotes in all, so its English text has to quote “Together” twice as
 * well; with one of them left out, four labels would meet five and the test would fail. The order
 * within the sentence is free, because both lists are sorted first.
 */
export const together: GuideScene = {
  id: 'together',
  title: ['Вместе', 'Together'],
  subtitle: ['Конверты и общие дела', 'Envelopes, and things to do together'],
  controls: [
    control(
      'together-open',
      'diamond',
      ['Вместе', 'Together'],
      [
        'В личном чате нажмите + и выберите «Вместе». Там конверты, «Покажи где», «Сговорились», где делят дела, и «Челендж». На главную страницу «Вместе» добавляет переключатель в настройках.',
        'In a chat with one person, tap + and choose “Together”. There are envelopes, “Show me where”, “Co-conspirators” for sharing out tasks, and “Challenge”. A switch in the settings puts “Together” on the home page.',
      ],
    ),
    control(
      'later',
      'envelope',
      ['Открой, когда понадобится', 'Open when you need it'],
      [
        'Конверт, который близкий откроет, когда сам захочет. Внутри могут быть слова, фото, видео, голос и файлы.',
        'An envelope that the other person opens whenever they want to. It can hold words, photos, videos, your voice and files.',
      ],
    ),
    control(
      'joint',
      'people',
      ['Откроем вместе', 'Open together'],
      [
        'Сюрприз для двоих. Впервые он откроется, когда вы оба в сети и оба нажали «Готов(а) открыть».',
        'A surprise for two. It first opens when you are both online and have both tapped “Ready to open”.',
      ],
    ),
    control(
      'ideas',
      'star',
      ['Подсказать идею', 'Give me an idea'],
      [
        'Идеи для нового конверта, которые можно изменить по-своему. Пока кнопка бледная: её ещё нельзя нажать.',
        'Ideas for a new envelope that you can change as you like. The button is pale for now: it can’t be pressed yet.',
      ],
    ),
  ],
};
