import { join } from 'node:path';
import { expect } from 'vitest';
import { PROJECT } from '../../scripts/run-program';
import type { AndroidPhone } from './android-phone';
import { openContacts, openNewGroup, PASSWORD, speak } from './phone-steps';
import { type PhoneStage, phoneTest } from './phone-test';

phoneTest('own photos and recordings in a group stay after they were forwarded', async stage => {
  const { anna, seesAll } = await sharePhotoAndVoice(stage);
  for (const name of [/^Открыть фото/, /^Воспроизвести/]) {
    await anna.until('the menu of a message', async () => {
      await anna.do('press', { role: 'button', name }, 700);
      return anna.do('press', { role: 'button', name: 'Переслать' });
    });
    for (const next of ['Переслать: Boris', 'Отправить выбранному']) await anna.press(next);
    await anna.sees('Переслано: Boris');
  }
  // The chat comes back with a lower bar, which no longer tells of the forwarding: a slow phone must still show the messages.
  await anna.do('slowDown', 10);
  await anna.press('К общим чатам');
  await anna.press('Открыть общий чат: Weekend');
  await seesAll();
});

phoneTest('own photos and recordings in a group stay after a backup', async stage => {
  const { anna, boris, hears, seesAll } = await sharePhotoAndVoice(stage);
  await hears(boris);
  await anna.press('К общим чатам');
  await anna.press('Настройки', 'tab');
  for (const name of ['Дополнительно', 'Создать резервную копию']) await anna.press(name);
  for (const name of ['Пароль резервной копии', 'Повторите пароль']) await anna.type(name, PASSWORD);
  await anna.press('Подготовить файл');
  await anna.sees('Сохранить копию…');
  await anna.press('Общие чаты', 'tab');
  await anna.press('Открыть общий чат: Weekend');
  await seesAll();
});

/** Two people in a group's chat, with a photo and a recording of one of them. */
async function sharePhotoAndVoice(stage: PhoneStage) {
  const [anna, boris] = await openContacts(stage, 'Anna', 'Boris');
  await openNewGroup('Weekend', anna, 'Boris', boris);
  await anna.do('allow', 'android.permission.RECORD_AUDIO');
  await anna.do('willPick', join(PROJECT, 'assets/app-icon/icon.png'));
  for (const name of ['Действия в разговоре', 'Галерея', 'Отправить (1)']) await anna.press(name);
  const seesPhoto = async () => {
    await anna.until('the photo', () => anna.do('find', { role: 'button', name: 'Открыть фото' }));
    await anna.do('untilIdle');
    expect(await anna.screen()).not.toContain('Повторить загрузку');
  };
  const hears = async (phone: AndroidPhone) => {
    await phone.press('Воспроизвести');
    await phone.sees(/^(\d:\d\d) \/ \1$/);
  };
  const seesAll = async () => {
    await seesPhoto();
    await hears(anna);
  };
  await seesPhoto();
  await speak(anna, 1500);
  await hears(anna);
  return { anna, boris, hears, seesAll };
}
