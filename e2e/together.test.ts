import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { type GroupPhone, startGroupPhone } from '@/chat/groups/phones.fixture';
import type { OpenChat } from '@/chat/open-chat';
import { digestFile } from '@/core/crypto/codecs';
import type { Attachment } from '@/core/formats/attachment';
import { partCount } from '@/core/formats/attachment-limits';
import { photoPointPhotoCaption } from '@/core/formats/photo-point';
import type { GroupMessage } from '@/model/messages/message-records';
import { browserTest, type Stage } from './browser-test';
import { button } from './buttons';
import { message, write } from './chat-steps';
import { drawnRows, restOfRows, watchDrawnRows } from './drawn-rows';
import { openChat } from './home-steps';
import { fillPhone, People } from './people';
import { drawPhotos } from './picked-files';

type Friends = { anna: Page; boris: GroupPhone; startVera: () => Promise<GroupPhone> };

/** Anna in the browser, and Boris, whose phone has no screen. Both have Clara as a contact, too; Vera is one of his alone. */
async function annaAndBoris({ open, server }: Stage): Promise<Friends> {
  const people = new People(server);
  const anna = await open('Anna');
  await fillPhone(anna, new URL('/', server.url), await people.phoneOf('Anna', ['Boris', 'Clara']));
  const start = async (name: string, contacts: string[]) =>
    startGroupPhone(name, { url: server.url } as never, await people.phoneOf(name, contacts));
  const boris = await start('Boris', ['Clara', 'Vera']);
  await anna.goto('/');
  return { anna, boris, startVera: () => start('Vera', []) };
}

/** Sends a photo with a question about it. */
async function ask(page: Page, chat: OpenChat, topic: string): Promise<void> {
  const [{ buffer, name, mimeType: mime }] = (await drawPhotos(page, 1)) as [never];
  const bytes = new Uint8Array(buffer);
  const caption = photoPointPhotoCaption({ x: 0.5, y: 0.5 }, 'Куда подключить кабель?', topic);
  const meta = { name, mime, kind: 'image', bytes: bytes.length, parts: partCount(bytes.length), caption };
  await chat.sendAttachment({ ...meta, digest: await digestFile(bytes), delivery: { v: 1 } } as Attachment, bytes);
}

browserTest('a question about a photo opens over the chat, and the photo alone is forwarded', async stage => {
  const { anna, boris } = await annaAndBoris(stage);
  const [contact] = await boris.contacts.listContacts();
  const { conversation } = await boris.dialog({ key: contact!.publicKey });
  await watchDrawnRows(anna);
  await openChat(anna, 'Boris');
  await write(anna, 'Where are you?');
  await ask(anna, conversation, 'Router');
  const card = anna.getByTestId('photo-point-card');
  await card.getByText('1 новый').waitFor();
  // What answers the question stands with the photo.
  await message(anna, 'Router').click({ button: 'right' });
  await button(anna, 'Ответить').click();
  await write(anna, 'Into the blue one');
  await card.getByText('1 · 1 ответ').waitFor();
  await message(anna, 'Into the blue one').waitFor({ state: 'detached' });
  await restOfRows(anna);

  await card.click();
  // Whoever comes back finds what was said last.
  const answer = anna.getByText('Into the blue one');
  await answer.waitFor();
  expect(await restOfRows(anna)).toEqual([]);

  await button(anna, 'Ещё действия').click();
  await button(anna, 'Переслать фото').click();
  // Chosen with the keys, too.
  await anna.getByRole('radio', { name: 'Clara' }).press('Space');
  await anna.getByRole('radio', { name: 'Clara', checked: true }).waitFor();
  expect(await drawnRows(anna)).toEqual([]);
  await button(anna, 'Отправить').click();
  await anna.getByRole('radio', { name: 'Clara' }).waitFor({ state: 'detached' });

  await button(anna, 'Переслать фото').click();
  await anna.getByRole('radio', { name: 'Clara' }).waitFor();
  // One layer at a time.
  await anna.keyboard.press('Escape');
  await anna.getByRole('radio', { name: 'Clara' }).waitFor({ state: 'detached' });
  await answer.waitFor();
  await anna.keyboard.press('Escape');
  await answer.waitFor({ state: 'detached' });
  await card.getByText('новый').waitFor({ state: 'detached' });
  await button(anna, 'К списку собеседников').click();
  await openChat(anna, 'Clara');
  await message(anna, 'Переслано').waitFor();
  expect(await anna.getByText('Router').count()).toBe(0);
});

browserTest('a card leads to what several people talk about, which a call only covers', async stage => {
  const { anna, boris, startVera } = await annaAndBoris(stage);
  const { keepSharedCards } = await import('@/features/together/shared/delivery');
  const { recordSessions } = await import('@/chat/personal/calls/call-sessions.fixture');
  recordSessions();
  const members = await boris.contacts.listContacts();
  const room = await boris.groups.createTogether('point', 'c'.repeat(32), 'Show me where', members);
  await ask(anna, await boris.chat(room.id), 'Router');
  const delivery = keepSharedCards(boris.hub, boris.groups);
  await openChat(anna, 'Boris');
  const card = anna.getByTestId('photo-point-card');
  await card.getByText('1 новый').waitFor();

  await card.click();
  await anna.getByText('Куда подключить кабель?').waitFor();
  await anna.keyboard.press('Escape');
  await card.getByText('новый').waitFor({ state: 'detached' });

  const vera = await (await startVera()).chat(room.id);
  await expect.poll(() => vera.messages.length).toBe(1);
  const [{ author, id }] = vera.messages as [GroupMessage];
  await vera.sendText('Into the blue one', undefined, { replyTo: { author, id, text: 'Router' } });
  await card.click();
  const answer = anna.getByText('Vera · нет у тебя в контактах');
  await answer.waitFor();
  const { publicKey } = members.find(({ name }) => name === 'Anna')!;
  await boris.hub.call(publicKey);
  await button(anna, 'Отклонить').click();
  await answer.click({ trial: true });
  delivery.close();
});

browserTest('people who plan something talk about it, and ask there what they like', async stage => {
  const { anna, boris } = await annaAndBoris(stage);
  const members = await boris.contacts.listContacts();
  const { id } = await boris.groups.createTogether('surprise', 'c'.repeat(32), 'A surprise', members);
  await (await boris.chat(id)).sendText('Who has a boat?');
  await anna.getByRole('tab', { name: 'Общие чаты' }).click();
  await anna.getByRole('button', { name: 'Открыть общий чат' }).click();
  await button(anna, 'Действия в разговоре').click();
  await button(anna, 'Полезное вместе').click();
  await button(anna, 'Покажи где').click();
  await button(anna, 'Галерея').waitFor();
});

browserTest(
  'pictures that were missed without a network come with it',
  async stage => {
    const { anna } = await annaAndBoris(stage);
    const missed = new Set<string>();
    anna.on('requestfailed', request => request.url().endsWith('.png') && missed.add(new URL(request.url()).pathname));
    anna.on('requestfinished', request => missed.delete(new URL(request.url()).pathname));
    await anna.getByRole('button', { name: 'Открыть диалог: Boris' }).last().waitFor();
    await anna.context().setOffline(true);
    await openChat(anna, 'Boris');
    await expect.poll(() => [...missed].join()).toContain('wallpaper');
    await anna.context().setOffline(false);
    await expect.poll(() => [...missed]).toEqual([]);
    await button(anna, 'Действия в разговоре').click();
    await button(anna, 'Полезное вместе').click();
    await button(anna, 'Сговорились').waitFor();
    await anna.context().setOffline(true);
    await button(anna, 'Сговорились').click();
    await anna.getByTestId('experiment-title').waitFor();
    await expect.poll(() => missed.size).toBeGreaterThan(4);
    await anna.context().setOffline(false);
    // That of the page before is wanted no longer.
    await expect.poll(() => [...missed].filter(name => !name.includes('garden-audience'))).toEqual([]);
  },
  { expected: /ERR_INTERNET_DISCONNECTED|when fetching the script/ },
);
