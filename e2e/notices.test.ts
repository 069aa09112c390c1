import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { clickNotice, drawer, noticeTest } from './notice-drawer';
import { loadModules } from './page-modules';

type Device = { runtime: import('@/native/android-runtime').AndroidRuntime };
declare const device: Device;

const OWNER = 'a'.repeat(64);
const PEER = 'b'.repeat(64);
const GROUP = 'c'.repeat(32);

const message = (id: string, body: string, place: object) => ({
  ...{ id, body, owner: OWNER, title: 'Новое сообщение', name: 'Борис' },
  ...{ sound: true, vibration: true, soundUri: '', soundName: 'drop' },
  ...place,
});

async function load(page: Page) {
  await loadModules(
    page,
    'device',
    `export { androidRuntimeStandIn as runtime } from '@/native/stand-ins/android-runtime';`,
  );
}

noticeTest('notices come, go and lead back to their chat', async ({ open, server }) => {
  const other = await open('Anna, another tab', { path: '/health?other' });
  const context = other.context();
  await context.grantPermissions(['notifications'], { origin: server.url });
  const anna = await context.newPage();
  await anna.goto('/health?running');
  await load(anna);

  const personal = [message('1', 'Привет', { peer: PEER }), message('1', 'Привет!', { peer: PEER })];
  const read = message('2', 'Прочитано', { peer: PEER });
  const group = message(`g:${GROUP}:${PEER}:3`, 'Всем', { groupId: GROUP, name: 'Дача' });
  await anna.evaluate(
    async notices => {
      device.runtime.addListener('notificationOpen', () => {
        document.title = 'opened';
      });
      for (const notice of notices) await device.runtime.notifyMessage(notice);
    },
    [...personal, read, group],
  );
  expect(await drawer(anna)).toEqual(['Борис: Привет!', 'Борис: Прочитано', 'Дача: Всем']);
  await anna.evaluate(
    async ([owner, event, id]) => {
      await device.runtime.clearReadMessages!(owner!, [event!]);
      await device.runtime.clearMessage(`group:${id}`);
    },
    [OWNER, `p:${PEER}:2`, GROUP],
  );
  expect(await drawer(anna)).toEqual(['Борис: Привет!']);

  expect(await clickNotice(context, 'Борис')).toBe('focus ?running');
  await anna.waitForFunction(() => document.title === 'opened');
  const actions = () =>
    anna.evaluate(async () => [await device.runtime.consumeAction(), await device.runtime.consumeAction()]);
  expect(await actions()).toEqual([{ id: '1', kind: 'open', peer: PEER }, null]);
  expect(await drawer(anna)).toEqual([]);
});

noticeTest('a notice outlives the app and starts it again', async ({ open, server }) => {
  const anna = await open('Anna', { path: '/health' });
  const context = anna.context();
  await context.grantPermissions(['notifications'], { origin: server.url });
  await load(anna);
  await anna.evaluate(notice => device.runtime.notifyMessage(notice), message('1', 'Привет', { groupId: GROUP }));
  await anna.goto('about:blank');
  expect(await clickNotice(context, 'Борис')).toBe('open /');
  await anna.goto('/health');
  await load(anna);
  expect(await anna.evaluate(() => device.runtime.consumeAction())).toEqual({ id: '1', kind: 'open', groupId: GROUP });
});

noticeTest('a sound that has to wait holds no notice back, and one that is off stays off', async ({ open, server }) => {
  const anna = await open('Anna', { path: '/health' });
  await anna.context().grantPermissions(['notifications'], { origin: server.url });
  await load(anna);
  const loud = { ...message('1', 'Привет', { peer: PEER }), soundUri: 'data:audio/wav,' };
  const quiet = { ...message('2', 'Тихо', { peer: PEER }), sound: false };
  const silent = await anna.evaluate(
    async notices => {
      // So browsers treat a page that was never heard while it is out of sight.
      HTMLMediaElement.prototype.play = () => new Promise(() => {});
      for (const notice of notices) await device.runtime.notifyMessage(notice);
      const worker = await navigator.serviceWorker.ready;
      return (await worker.getNotifications()).map(notice => notice.silent);
    },
    [loud, quiet],
  );
  expect(silent).toEqual([false, true]);
});

// Without the turns that other tests take: here the app takes them itself.
browserTest(
  'a notice that appears while the app asks for others is not lost',
  async ({ open, server }) => {
    const anna = await open('Anna', { path: '/health' });
    await anna.context().grantPermissions(['notifications'], { origin: server.url });
    await load(anna);
    const ids = Array.from({ length: 20 }, (_, index) => String(index));
    await anna.evaluate(
      async notices => {
        for (const notice of notices) {
          let isShown = false;
          const shown = device.runtime.notifyMessage(notice).then(() => {
            isShown = true;
          });
          while (!isShown) {
            void device.runtime.clearMessage('group:none');
            await new Promise(next => setTimeout(next, 2));
          }
          await shown;
        }
      },
      ids.map(id => ({ ...message(id, id, { peer: PEER }), sound: false })),
    );
    expect(await drawer(anna)).toHaveLength(ids.length);
  },
  { browser: 'whole' },
);
