import { setTimeout as wait } from 'node:timers/promises';
import { openChat, openContacts, write } from './phone-steps';
import { phoneTest } from './phone-test';

phoneTest('whoever leaves the app finds what they had begun, and no pressed notice ends it', async stage => {
  const [anna, boris] = await openContacts(stage, 'Anna', 'Boris');
  for (const phone of [anna, boris]) await phone.do('allow', 'android.permission.RECORD_AUDIO');
  await boris.do('allow', 'notices');
  await openChat(anna, 'Boris');
  await openChat(boris, 'Anna');
  const record = { role: 'button', name: 'Записать голосовое сообщение' };
  await boris.until('a recording', () => boris.do('press', record, 1300));
  await boris.do('leave');
  await wait(500);
  await boris.do('comeBack');
  // Nobody speaks to it meanwhile.
  await wait(3000);
  await boris.press('Отправить аудиозапись');
  await anna.press('Воспроизвести');
  await anna.sees(/^0:01 . 0:01$/);

  await boris.press('К списку собеседников');
  await boris.press('Общие чаты', 'tab');
  await boris.press('Создать общий чат');
  await boris.type('Название чата', 'Weekend');
  await boris.do('leave');
  await write(anna, 'Are you there?');
  await boris.until('a notice', () => boris.do('tapNotice', 'Anna'));
  await boris.do('comeBack');
  await boris.sees('Чат «Anna» откроется, когда вы здесь закончите.');
  await boris.until('the name of the group', async () => (await boris.valueOf('Название чата')) === 'Weekend');
  await boris.do('goBack');
  await boris.do('goBack');
  await boris.sees('Are you there?');
});
