import { expect, test } from 'vitest';
import { keyOf } from '@/basics/numbered-ids.fixture';
import { isExactRecord } from '@/basics/record-checks';
import { attachmentLabel } from '@/core/formats/attachment';
import { applyLanguage, type Language } from '@/core/i18n/language';
import type { ChatMessage, MessageRef } from '../messages/message-records';
import { challengeWords } from './challenge/packet.words';
import {
  carriesPacket,
  createPacketText,
  followChain,
  isCleanText,
  isMessageRef,
  isParticipantList,
  packetDeletionReply,
  previewText,
} from './packet-text';

type Note = { v: 1; title: string; root: MessageRef };
const root = { author: keyOf(1), id: '0'.repeat(32) };
const kind = {
  tag: 'NOTE',
  normalize: (value: unknown): Note | null =>
    isExactRecord(value, ['v', 'title', 'root']) &&
    value.v === 1 &&
    isCleanText(value.title, 1, 4000) &&
    isMessageRef(value.root)
      ? { v: 1, title: value.title, root: { ...value.root } }
      : null,
  head: (note: Note) => `✎ ${note.title}`,
  invalid: 'Invalid note',
  tooLong: 'Note is too long',
};
const { encode, parse } = createPacketText(kind);
const note: Note = { v: 1, title: 'а / "б"', root };

test('a packet is read back, whatever its head says and in whatever order its references came', () => {
  const swapped = { ...note, root: { id: root.id, author: root.author } };
  for (const sound of [note, swapped, { ...note, title: '[RIVU:NOTE:1]{}' }]) {
    expect(JSON.stringify(parse(encode(sound)))).toBe(JSON.stringify(sound));
  }
  expect(() => encode({ ...note, title: ' ' })).toThrow('Invalid note');
  expect(() => encode({ ...note, title: 'а'.repeat(2000) })).toThrow('Note is too long');
});

test.each<[string, (text: string) => string]>([
  ['a character before it', text => `.${text}`],
  ['a character behind it', text => `${text} `],
  ['another head', text => text.replace('✎', '✏')],
  ['white space', text => text.replace('"v":1', '"v": 1')],
  ['another number', text => text.replace('"v":1', '"v":1.0')],
  ['another escape', text => text.replace('"title":"а', '"title":"\\u0430')],
  ['a member twice', text => text.replace('"v":1', '"v":1,"v":1')],
  ['a third member of a reference', text => text.replace('"id":', '"more":1,"id":')],
])('a text with %s is no packet', (_, change) => {
  const text = encode(note);
  expect(change(text)).not.toBe(text);
  expect(parse(change(text))).toBeNull();
});

test('only plain messages carry packets', () => {
  const message: ChatMessage = { id: root.id, from: 'me', text: '', status: 'sent', time: 1 };
  const attachment = {} as ChatMessage['attachment'];
  expect([
    carriesPacket(message),
    carriesPacket({ ...message, attachment }),
    carriesPacket({ ...message, attachment }, true),
  ]).toEqual([true, false, true]);
  expect(carriesPacket({ ...message, forwarded: true })).toBe(false);
});

test('a deleted step keeps the quote of its root, a message that quotes something else leaves none', () => {
  const quote = { ...root, text: 'Заметка' };
  const message: ChatMessage = { id: 'a'.repeat(32), from: 'me', text: 'шаг', status: 'sent', time: 1, replyTo: quote };
  const reply = packetDeletionReply(message, 'Удалено', () => ({ root, quoted: root }));
  expect(reply).toEqual({ ...root, text: 'Удалено' });
  expect(
    packetDeletionReply(message, 'Удалено', () => ({ root, quoted: { ...root, author: keyOf(2) } })),
  ).toBeUndefined();
  const tombstone: ChatMessage = { ...message, text: '', deleted: true, replyTo: reply };
  expect(packetDeletionReply(tombstone, 'Удалено', () => null)).toEqual(reply);
  const thumbnail = { ...tombstone, replyTo: { ...reply!, thumbnail: 'x' } };
  expect(packetDeletionReply(thumbnail, 'Удалено', () => null)).toBeUndefined();
});

test.each<[Language, string, string, string]>([
  ['de', 'Mitverschworene', 'Gemeinsame Aktion', 'Einladung zur Challenge'],
  ['ru', 'Сговорились', 'Действие вместе', 'Приглашение в челендж'],
])('in %s an activity is called as on its own screens', (language, plan, step, challenge) => {
  applyLanguage(language);
  const names = ['Соучастники · Co-conspirators', 'Действие вместе · Together activity'];
  const shown = names.map(name => previewText(`🌱 ${name}\nLake · Rome\n\n[RIVU:EXPERIMENT:1]{}`));
  expect(shown).toEqual([`🌱 ${plan}\nLake · Rome`, `🌱 ${step}`]);
  expect(previewText(`${challengeWords.launch}\n\n[RIVU:CHALLENGE:1]{}`)).toBe(`◉ ${challenge}`);
});

test('in quotes and notices, photos, films and recordings are called in the language of whoever reads', () => {
  applyLanguage('de');
  const photo = { kind: 'image', name: 'a.jpg' } as const;
  const texts = [attachmentLabel(photo), attachmentLabel({ ...photo, kind: 'video' }), 'Голосовое сообщение'];
  expect(texts.map(previewText)).toEqual(['Foto', 'Video', 'Sprachnachricht']);
});

test('anybody can write what begins like an activity', () => {
  applyLanguage('ru');
  for (const name of ['constructor', 'toString']) {
    expect(previewText(`${name} · b\n\n[RIVU:EXPERIMENT:1]{}`)).toBe(name);
  }
});

test('participants are 2 to 12 people in order', () => {
  const people = Array.from({ length: 13 }, (_, seed) => keyOf(seed + 1));
  expect(isParticipantList(people.slice(0, 12), 12)).toBe(true);
  for (const list of [
    people,
    people.slice(0, 1),
    [people[1], people[0]],
    [people[0], people[0]],
    [keyOf(0), keyOf(1)],
  ]) {
    expect(isParticipantList(list, 12)).toBe(false);
  }
});

test('a chain ends at a fork, a refused step or its last step', () => {
  const link = (step: string) => ({ key: step.slice(-1), previous: step.length > 1 ? step[0]! : null });
  const walk = (steps: string[], most?: number) => followChain(steps, link, step => step !== 'bX', most);
  expect(walk(['bc', 'a', 'ab'])).toEqual({ taken: ['a', 'ab', 'bc'], forked: false, refused: false });
  expect(walk(['a', 'ab', 'ac'])).toEqual({ taken: ['a'], forked: true, refused: false });
  expect(walk(['a', 'ab', 'bX'])).toEqual({ taken: ['a', 'ab'], forked: false, refused: true });
  expect(walk(['a', 'ab', 'ba', 'bc'].slice(0, 3)).taken).toEqual(['a', 'ab', 'ba']);
  expect(walk(['a', 'ab', 'bc'], 2).taken).toEqual(['a', 'ab']);
});
