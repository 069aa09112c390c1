/*
 * Checks on two small chats how messages are grouped under the photo that they discuss, which of
 * them are hidden, and which entries the overview lists. Entries are made first, in the order of
 * their times, and then read once.
 */
import { expect, test } from 'vitest';
import { entryKey } from '../packet-text';
import { anna, boris, createPhotoChat, start, vera } from './chat.fixture';
import { photoPointOverviewEntries, photoPointPresentation, photoPointThreadTopic } from './presentation';

const there = { x: 0.1, y: 0.1 };

test('a thread folds its messages into the card at its photo', () => {
  const chat = createPhotoChat();
  const plain = chat.photo(anna);
  const root = chat.root(anna, 'Ключи');
  const question = chat.ask(boris, root, there);
  const comparison = chat.compare(anna, root);
  const sending = chat.ask(boris, root, there, { status: 'queued' });
  const ordinary = chat.say(boris);
  const taken = chat.decide(boris, 'remove', root, question, there);

  const { index, roots, hidden, rootOf } = photoPointPresentation(chat.entries);
  // The plain photo counts as a thread too, but only the photo with a question is among the roots.
  expect([index.threads.size, [...roots.keys()]]).toEqual([2, [entryKey(root)]]);
  expect(hidden).toEqual(new Set([comparison, question, taken].map(entryKey)));
  // The queued question already belongs to its photo, yet it isn't in the hidden set above.
  expect(rootOf.get(entryKey(sending))).toBe(entryKey(root));
  for (const entry of [plain, ordinary]) expect(rootOf.has(entryKey(entry))).toBe(false);
  expect(photoPointThreadTopic(roots.get(entryKey(root))!, 'Покажи где')).toBe('Ключи');
});

test('the overview has what no question shows by itself', () => {
  const chat = createPhotoChat();
  const root = chat.root(anna);
  const removed = chat.ask(boris, root, there);
  // Stands before the removal, since an answer to a removed question is refused.
  const comment = chat.comment(vera, removed);
  const removal = chat.decide(boris, 'remove', root, removed, there);
  chat.comment(vera, root);
  const agreement = chat.decide(vera, 'agree', root, root, start);
  chat.decide(boris, 'agree', root, root, start, undefined, { text: 'Согласен\nТочно там' });
  const finish = chat.decide(anna, 'finish', root, root, start);
  const thread = photoPointPresentation(chat.entries).roots.get(entryKey(root))!;
  // Left out are Vera's comment on the first question and Boris's agreement, which has a text of
  // its own.
  expect(photoPointOverviewEntries(thread)).toEqual([root, finish, removed, comment, removal, agreement]);
  expect(photoPointThreadTopic(thread, 'Покажи где')).toBe('Покажи где');
});
