import { expect } from 'vitest';
import { openChat, openContacts, speak } from './phone-steps';
import { phoneTest } from './phone-test';

phoneTest('somebody asks about a moment of a voice message, and hears the answer there', async stage => {
  const [anna, boris] = await openContacts(stage, 'Anna', 'Boris');
  for (const phone of [anna, boris]) await phone.do('allow', 'android.permission.RECORD_AUDIO');
  await openChat(anna, 'Boris');
  await openChat(boris, 'Anna');
  await speak(anna, 4300);
  await boris.pressText(/^\d\d:\d\d$/);
  await boris.press('Момент в исходном голосовом', 'slider');
  await boris.type('Что хочется уточнить?', 'What was that?');
  // The phone's question about the microphone covers the app just so.
  await boris.do('leave');
  await boris.do('comeBack');
  await boris.press('Отправить');
  await anna.pressText('What was that?');
  const question = /Ответить на вопрос · 00:0(\d)/;
  await anna.sees(question);
  // In the middle of a recording, which a busy phone ends late.
  const second = Number(question.exec(await anna.screen())![1]);
  await anna.press('Голос');
  await speak(anna, 1000);

  await boris.sees('Ответ · Anna');
  await boris.press('−5');
  await boris.press('С обсуждением');
  // TalkBack says what is chosen by this alone.
  const isChosen = /С обсуждением .*"selected":true/;
  await boris.until('the chosen way to listen', async () => isChosen.test(await boris.screen()));
  // This one only looks like it.
  expect(await boris.screen()).not.toMatch(/Слушать .*"selected":true/);
  await boris.until('the voice message', () => boris.do('press', { role: 'button', name: 'Слушать', place: 0 }));
  await boris.sees('Прочитайте вставку и продолжите голосовое.');
  await boris.press('Продолжить');
  await boris.sees(`00:0${second} · Anna`);
  // Then the voice message goes on.
  await boris.sees(`00:0${second + 1}`);
});
