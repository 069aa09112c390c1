import { expect, test } from 'vitest';
import { parseMessageOptions, parseTextMessage } from './message-options';

const id = (seed: number) => seed.toString(16).padStart(32, '0');
const key = (seed: number) => seed.toString(16).padStart(64, '0');
const reply = { id: id(0), author: key(1), text: 'Да' };
const statusStory = { id: id(1), createdAt: 1000, expiresAt: 86_401_000 };
const profileCover = { revision: id(1), updatedAt: 1000 };
const invite = { owner: key(1), id: id(1) };
const frame = { v: 1, project: id(1), scene: 'toast', creator: key(1), partner: key(2), kind: 'invite' };

test.each<[object, object]>([
  [{ forwarded: false, unknown: 1 }, {}],
  [
    { forwarded: true, replyTo: { ...reply, mediaKind: 'video' } },
    { replyTo: reply, forwarded: true },
  ],
  [{ togetherInvite: invite }, { togetherInvite: invite }],
  [{ frame }, { frame }],
  [
    { statusStory, sharedContact: { name: 'Анна', publicKey: key(1), photo: 1 } },
    { statusStory, sharedContact: { name: 'Анна', publicKey: key(1) } },
  ],
])('sound options come back without what is not theirs (%#)', (value, options) => {
  expect(JSON.stringify(parseMessageOptions(value as Record<string, unknown>, [key(1), key(2)]))).toBe(
    JSON.stringify(options),
  );
});

test.each<[string, object]>([
  ['Неверное приглашение в конверт.', { togetherInvite: invite, replyTo: reply }],
  ['Неверное приглашение в конверт.', { togetherInvite: { ...invite, owner: key(3) } }],
  ['Повреждённый проект кадра.', { frame: { ...frame, partner: key(1) } }],
  ['Повреждённый проект кадра.', { frame: { ...frame, digest: key(1) } }],
  ['Повреждённый проект кадра.', { frame, forwarded: true }],
  ['Несовместимые данные сообщения.', { statusStory, location: null }],
  ['Неверная карточка контакта.', { sharedContact: { name: ' ', publicKey: key(1) } }],
  ['Неверная отметка пересылки.', { forwarded: 1 }],
  ['Неверная цитата сообщения.', { replyTo: { ...reply, author: key(3) } }],
  ['Неверная цитата сообщения.', { replyTo: { ...reply, thumbnail: 'data:' } }],
  ['Неверное превью вложения.', { replyTo: { ...reply, thumbnail: 'data:', mediaKind: 'image' } }],
  ['Неверная обложка профиля.', { profileCover: { ...profileCover, updatedAt: Date.now() + 600_000 } }],
])('unsound options are refused: %s (%#)', (failure, value) => {
  expect(() => parseMessageOptions(value as Record<string, unknown>, [key(1), key(2)])).toThrow(failure);
});

test('a text stays as it was typed, and is neither blank nor too long', () => {
  expect(parseTextMessage({ text: ' Привет ' })).toEqual({ text: ' Привет ' });
  for (const text of ['  ', 'a'.repeat(4001), undefined]) {
    expect(() => parseTextMessage({ text })).toThrow('Неверное текстовое сообщение.');
  }
});
