import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { button } from './buttons';
import { message, write } from './chat-steps';
import { openNewGroup } from './group-steps';
import { openChat } from './home-steps';
import { clickNotice, drawer, noticeTest, setHidden } from './notice-drawer';
import { loadModules } from './page-modules';
import { openPhones } from './received-media';

declare const lock: typeof import('@/platform/secrets');

const showsNotices = (page: Page, ...notices: string[]) => expect.poll(() => drawer(page)).toEqual(notices);
/** What the tab counts; in an installed app the icon does. */
const counts = (page: Page, count: number) =>
  expect.poll(async () => Number(/^\((\d+)\) /.exec(await page.title())?.[1] ?? 0)).toBe(count);

noticeTest('a hidden tab announces messages and calls, and a click leads to them', async stage => {
  const [anna, boris] = await openPhones(stage, 'Anna', 'Boris');
  const context = boris.context();
  await context.grantPermissions(['notifications', 'microphone'], { origin: stage.server.url });
  await boris.reload();
  await button(boris, 'Позвонить: Anna').waitFor();
  await setHidden(boris, true);

  await openChat(anna, 'Boris');
  await write(anna, 'The PIN is 4711');
  await showsNotices(boris, 'Anna: The PIN is 4711');
  await message(anna, 'PIN').click({ button: 'right' });
  await button(anna, 'Удалить').click();
  await button(anna, 'Удалить у всех').click();
  await showsNotices(boris);
  await write(anna, 'Are you there? Call me.');
  await showsNotices(boris, 'Anna: Are you there?');
  await counts(boris, 1);
  expect(await clickNotice(context, 'Anna')).toBe('focus ');
  await setHidden(boris, false);
  await boris.getByPlaceholder('Сообщение').waitFor();
  await counts(boris, 0);

  await setHidden(boris, true);
  await button(anna, 'Позвонить').click();
  await showsNotices(boris, 'Anna: Входящий звонок');
  await clickNotice(context, 'Anna');
  await setHidden(boris, false);
  await button(boris, 'Принять').waitFor();

  await setHidden(boris, true);
  await showsNotices(boris, 'Anna: Входящий звонок');
  await button(anna, 'Отменить вызов').click();
  await showsNotices(boris, 'Anna: Пропущенный звонок');
  await counts(boris, 1);
  await setHidden(boris, false);
  await showsNotices(boris);
  await button(boris, 'Закрыть').click();
  await boris.getByRole('button', { name: 'Пропущенный звонок: Anna' }).click();
  await button(boris, 'К списку собеседников').click();
  await boris.getByRole('tab', { name: /^Звонки/ }).click();
  await counts(boris, 0);
});

noticeTest(
  'a notice of a group leads to its chat, and its messages count until they are read',
  async ({ open, server }) => {
    const anna = await open('Anna', { account: true, contacts: ['Boris'] });
    const boris = await open('Boris', { account: true });
    await boris.context().grantPermissions(['notifications'], { origin: server.url });
    await openNewGroup('Weekend', anna, { Boris: boris });
    await boris.reload();
    await button(boris, 'Позвонить: Anna').waitFor();
    await setHidden(boris, true);
    await write(anna, 'Who comes to the lake?');
    await showsNotices(boris, 'Anna · Weekend: Who comes to the lake?');
    await counts(boris, 1);
    await boris.getByRole('tab', { name: 'Общие чаты. Непрочитанных сообщений: 1' }).waitFor();
    await clickNotice(boris.context(), 'Anna · Weekend');
    await setHidden(boris, false);
    await message(boris, 'the lake').waitFor();
    await counts(boris, 0);
  },
);

noticeTest('a locked app announces nothing of what was written', async ({ open, server }) => {
  const anna = await open('Anna', { account: true, contacts: ['Boris'] });
  const boris = await open('Boris', { account: true, path: '/health' });
  await boris.context().grantPermissions(['notifications'], { origin: server.url });
  await loadModules(boris, 'lock', `export * from '@/platform/secrets';`);
  await boris.evaluate(() => lock.secrets.set('rivu.entry-protection.v1', 'enabled', 'after-first-unlock'));
  await boris.goto('/');
  await button(boris, 'Открыть Rivu').waitFor();
  await setHidden(boris, true);
  await openChat(anna, 'Boris');
  await write(anna, 'The key is under the mat.');
  await showsNotices(boris, 'Anna: Новое сообщение');
});
