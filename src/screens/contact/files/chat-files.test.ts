/*
 * Checks how messages turn into file entries: which are listed, in what order, under what name and
 * time label, and that a longer chat reuses the entries it already had.
 */
import { expect, test } from 'vitest';
import { t } from '@/core/i18n/language';
import type { ChatMessage } from '@/model/messages/message-records';
import { chatFileTimeLabel, createChatFiles, filterChatFiles } from './chat-files';

/**
 * A delivered message of the peer without words, unless rest says otherwise.
 */
const message = (id: string, time: number, rest: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  from: 'peer',
  text: '',
  time,
  status: 'delivered',
  ...rest,
});
const file = (kind: string, name: string) => ({ attachment: { kind, name, bytes: 5 } }) as Partial<ChatMessage>;
const voice = { voice: { mime: 'audio/ogg', bytes: 7, duration: 1 } } as const;

/**
 * Here "b" has time 2 but was received at 9, so it comes first. The words of "d" and the deleted
 * "e" give no entry.
 */
const messages = [
  message('a', 1, file('image', 'a.jpg')),
  message('b', 2, { ...file('file', 'b.pdf'), receivedAt: 9 }),
  message('c', 3, { ...voice, from: 'me', status: 'pending' }),
  message('d', 4, { text: 'Only words' }),
  message('e', 5, { ...file('image', 'e.jpg'), deleted: true }),
];

test('the files of a chat are listed by when they came, newest first', () => {
  const files = createChatFiles()(messages);
  expect(files.map(entry => [entry.key, entry.name, entry.time, chatFileTimeLabel(entry)])).toEqual([
    ['peer:b', 'b.pdf', 9, t('Получено')],
    ['me:c', `${t('Голосовое сообщение.')}ogg`, 3, t('Ожидает отправки')],
    ['peer:a', 'a.jpg', 1, t('Дата сообщения')],
  ]);
  expect(filterChatFiles(files, 'media').map(({ name }) => name)).toEqual(['a.jpg']);
  expect(filterChatFiles(files, 'voice')).toHaveLength(1);
});

// The new file has the latest time, 10, and goes to the front; from the second place on, the
// entries must be the very same objects.
test('one more file leaves the entries of the others as they are', () => {
  const list = createChatFiles();
  const before = list(messages);
  const after = list([...messages, message('g', 10, file('video', 'g.mp4'))]);
  expect(after.slice(1).every((entry, index) => entry === before[index])).toBe(true);
  expect(after[0]!.name).toBe('g.mp4');
});
