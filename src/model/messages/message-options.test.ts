import { expect, test } from 'vitest';
import { idOf, keyOf } from '@/basics/numbered-ids.fixture';
import { parseMessageOptions, parseTextMessage } from './message-options';

const reply = { id: idOf(0), author: keyOf(1), text: 'Да' };
const statusStory = { id: idOf(1), createdAt: 1000, expiresAt: 86_401_000 };
const profileCover = { revision: idOf(1), updatedAt: 1000 };
const invite = { owner: keyOf(1), id: idOf(1) };
const frame = { v: 1, project: idOf(1), scene: 'toast', creator: keyOf(1), partner: keyOf(2), kind: 'invite' };

test.each<[object, object]>([
  [{ forwarded: false, unknown: 1 }, {}],
  [
    { forwarded: true, replyTo: { ...reply, mediaKind: 'video' } },
    { replyTo: reply, forwarded: true },
  ],
  [{ togetherInvite: invite }, { togetherInvite: invite }],
  [{ frame }, { frame }],
  [
    { statusStory, sharedContact: { name: 'Анна', publicKey: keyOf(1), photo: 1 } },
    { statusStory, sharedContact: { name: 'Анна', publicKey: keyOf(1) } },
  ],
])('sound options come back without what is not theirs (%#)', (value, options) => {
  expect(JSON.stringify(parseMessageOptions(value as Record<string, unknown>, [keyOf(1), keyOf(2)]))).toBe(
    JSON.stringify(options),
  );
});

test.each<[string, object]>([
  ['Неверное приглашение в конверт.', { togetherInvite: invite, replyTo: reply }],
  ['Неверное приглашение в конверт.', { togetherInvite: { ...invite, owner: keyOf(3) } }],
  ['Повреждённый проект кадра.', { frame: { ...frame, partner: keyOf(1) } }],
  ['Повреждённый проект кадра.', { frame: { ...frame, digest: keyOf(1) } }],
  ['Повреждённый проект кадра.', { frame, forwarded: true }],
  ['Несовместимые данные сообщения.', { statusStory, location: null }],
  ['Неверная карточка контакта.', { sharedContact: { name: ' ', publicKey: keyOf(1) } }],
  ['Неверная отметка пересылки.', { forwarded: 1 }],
  ['Неверная цитата сообщения.', { replyTo: { ...reply, author: keyOf(3) } }],
  ['Неверная цитата сообщения.', { replyTo: { ...reply, thumbnail: 'data:' } }],
  ['Неверное превью вложения.', { replyTo: { ...reply, thumbnail: 'data:', mediaKind: 'image' } }],
  ['Неверная обложка профиля.', { profileCover: { ...profileCover, updatedAt: Date.now() + 600_000 } }],
])('unsound options are refused: %s (%#)', (failure, value) => {
  expect(() => parseMessageOptions(value as Record<string, unknown>, [keyOf(1), keyOf(2)])).toThrow(failure);
});

test('a text stays as it was typed, and is neither blank nor too long', () => {
  expect(parseTextMessage({ text: ' Привет ' })).toEqual({ text: ' Привет ' });
  for (const text of ['  ', 'a'.repeat(4001), undefined]) {
    expect(() => parseTextMessage({ text })).toThrow('Неверное текстовое сообщение.');
  }
});
