import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { message } from './chat-steps';
import { BARE_PAGE, loadModules } from './page-modules';
import { pick, twoChats } from './picked-files';

type Chat = import('@/chat/personal/messenger/dialog').Dialog;
declare const app: {
  nativeProfile: typeof import('@/core/crypto/profile/native-profile').nativeProfile;
  provideProfileServices: typeof import('@/core/crypto/profile/native-profile').provideProfileServices;
  provideMessengerSounds: typeof import('@/chat/messenger-sounds').provideMessengerSounds;
  attachMessengerRuntime: typeof import('@/chat/personal/messenger/messenger-runtime').attachMessengerRuntime;
  digestFile: typeof import('@/core/crypto/codecs').digestFile;
};
declare let chat: Chat | undefined;

/** The engine of the only chat, without the app around it. */
async function openChat(page: Page): Promise<void> {
  await loadModules(
    page,
    'app',
    `export { nativeProfile, provideProfileServices } from '@/core/crypto/profile/native-profile';
     export { provideMessengerSounds } from '@/chat/messenger-sounds';
     export { attachMessengerRuntime } from '@/chat/personal/messenger/messenger-runtime';
     export { digestFile } from '@/core/crypto/codecs';`,
  );
  await page.evaluate(async () => {
    app.provideProfileServices({ lifecycle: {}, clearPreparedMediaOwner: async () => {} });
    app.provideMessengerSounds({ message() {}, ring() {}, stopRinging() {}, stopMuted() {} });
    await app.nativeProfile.initialize();
    app.attachMessengerRuntime(({ hub }) => {
      Object.assign(globalThis, { chat: [...(hub?.dialogs.values() ?? [])].find(({ initialized }) => initialized) });
    });
  });
  await page.waitForFunction(() => chat?.conversation.server);
}

browserTest('a file arrives whole, also when its sender reloads the page in the middle', async ({ open }) => {
  const anna = await open('Anna', { ...BARE_PAGE, account: true, contacts: ['Boris'] });
  const boris = await open('Boris', { ...BARE_PAGE, account: true });
  await Promise.all([openChat(anna), openChat(boris)]);
  const digest = await anna.evaluate(async () => {
    const bytes = new Uint8Array(4 * 2 ** 20).map((_, at) => at * 31 + (at >> 7));
    const digest = await app.digestFile(bytes);
    const meta = { name: 'a.bin', mime: 'text/plain', kind: 'file' as const, bytes: bytes.length, parts: 16, digest };
    await new Promise<void>(resolve => {
      chat!.conversation.sendAttachment({ ...meta, delivery: { v: 1 } }, bytes, {}, () => resolve()).catch(() => {});
    });
    return digest;
  });
  await boris.waitForFunction(() => chat!.messages.length > 0);
  await anna.reload();
  await openChat(anna);
  await boris.waitForFunction(() => !chat!.messages[0]!.mediaDownload);
  const received = await boris.evaluate(async () => {
    const { bytes } = await chat!.conversation.attachmentData(chat!.messages[0]!);
    return app.digestFile(bytes);
  });
  expect(received).toBe(digest);
  await anna.waitForFunction(() => chat!.messages[0]!.status === 'delivered');
});

browserTest(
  'a file that the network cuts off is there soon after it is back, and its open menu saves it',
  async stage => {
    const [anna, boris] = await twoChats(stage);
    let cutOff = () => {};
    const isCutOff = new Promise<void>(resolve => {
      cutOff = resolve;
    });
    let requests = 0;
    await anna.route(/\/api\/files\/parts?\?/, async route => {
      if (++requests > 1) await isCutOff;
      await route.continue().catch(() => {});
    });
    await pick(boris, { name: 'Plan.pdf', mimeType: 'application/pdf', buffer: Buffer.alloc(12_000_000, 'plan') });
    await boris.getByRole('button', { name: 'Отправить (1)' }).click();
    const file = message(anna, 'Plan.pdf');
    await file.getByText(/Загрузка \d/).waitFor();
    // The page itself looks out for what leaves again, maybe before a busy machine has told of the press.
    const said = (text: string) => anna.waitForFunction(text => document.body.textContent.includes(text), text);
    await Promise.all([said('Файл ещё загружается.'), file.click({ button: 'right' })]);
    await anna.context().setOffline(true);
    cutOff();
    await file.getByText('Повторить загрузку').waitFor();
    await anna.context().setOffline(false);
    const save = anna.getByRole('button', { name: 'Сохранить' });
    await Promise.all([said('Сохранено'), anna.waitForEvent('download'), save.click()]);
  },
  { expected: /ERR_INTERNET_DISCONNECTED/ },
);
