/*
 * Checks the cards that invite someone into a discussion: how they are written and read, which
 * room they belong to and which thread they open. The cards in the tests are variations of one
 * sound card, and the rooms variations of one group record, so a refusal can be traced to what was
 * changed. The last two tests play real photo and surprise messages and look up their roots
 * through readTogetherRoom.
 */
import { expect, test } from 'vitest';
import { parseGroup } from '../../messages/groups/group-record';
import type { ChatMessage } from '../../messages/message-records';
import { encodeExperiment } from '../experiment/packet';
import { createExperiment } from '../experiment/steps';
import { entryRef, readableText, type ToolEntry } from '../packet-text';
import { anna, boris, createPhotoChat, vera } from '../photo-point/chat.fixture';
import { matchesTogetherSharedRoom, readTogetherRoom } from './card-room';
import {
  encodeTogetherSharedCard,
  parseTogetherSharedCard,
  readTogetherSharedCard,
  type TogetherSharedCardRecord,
} from './card-text';

/**
 * The title holds quotes and a closing bracket on purpose: the first need escaping in JSON, and
 * the second is also the sign that ends a card.
 */
const card: TogetherSharedCardRecord = {
  v: 1,
  roomId: '1'.repeat(32),
  cardId: '2'.repeat(32),
  tool: 'point',
  creator: anna,
  root: { author: anna, id: '3'.repeat(32) },
  title: 'Где "ключи"?]',
};
const text = encodeTogetherSharedCard(card);

test('a card is read back, from its creator only', () => {
  expect(text.startsWith('Покажи где · Где "ключи"?]\n[rivu.together.shared.v1:{"v":1,"roomId":"111')).toBe(true);
  // Compared as strings because toEqual ignores the order of keys, which matters for a text that
  // must be written again exactly.
  expect(JSON.stringify(parseTogetherSharedCard(text))).toBe(JSON.stringify(card));
  // The title stands in the text twice, and JSON puts a backslash before each quote: 120
  // characters in the heading and 240 in the record, still within the limit of 1000.
  const longest = { ...card, tool: 'surprise' as const, title: '"'.repeat(120) };
  expect(parseTogetherSharedCard(encodeTogetherSharedCard(longest))).toEqual(longest);

  const message: ChatMessage = { id: card.cardId, from: 'peer', text, status: 'sent', time: 1 };
  expect(readTogetherSharedCard({ message, author: anna })).toEqual(card);
  expect(readTogetherSharedCard({ message, author: boris })).toBeNull();
  // Then it is a text like others, as in quotes and notices.
  expect(readTogetherSharedCard({ message: { ...message, forwarded: true }, author: anna })).toBeNull();
  expect(readableText(text)).toBe('Show me where · Где "ключи"?]');
});

// Each change breaks one rule of the record: the form or length of the title, a root by someone
// other than the creator, an unknown tool, or an extra field.
test.each([
  { title: ' Ключи' },
  { title: 'Где\nключи' },
  { title: 'а'.repeat(121) },
  // A text that no reader would take for a card.
  { title: '\ud83d'.repeat(120) },
  { root: { author: boris, id: card.root.id } },
  { tool: 'gift' },
  { note: '' },
])('an unsound card is not written: %j', change => {
  expect(() => encodeTogetherSharedCard({ ...card, ...change } as TogetherSharedCardRecord)).toThrow(
    'Invalid shared discussion card',
  );
});

// The changed word and the doubled key still give the same valid card, so only comparing it with
// the text written anew refuses them. The added space fails earlier, at the closing bracket, and
// the lost brace makes JSON.parse throw.
test.each([
  `${text} `,
  text.replace('Покажи', 'Скажи'),
  text.replace('"v":1', '"v":1,"v":1'),
  text.replace(`"author":"${anna}","id":"${card.root.id}"`, `"id":"${card.root.id}","author":"${anna}"`),
  text.replace('{', ''),
])('a text that is not exactly a card is none (%#)', changed => {
  // `replace` returns the text as it was when it finds nothing; this makes sure that the case
  // really differs.
  expect(changed).not.toBe(text);
  expect(parseTogetherSharedCard(changed)).toBeNull();
});

const member = (publicKey: string, role: string, colorIndex: number) => {
  return { publicKey, name: 'Имя', role, epoch: '4'.repeat(32), colorIndex, joinedAt: 1 };
};
/**
 * Kept as plain data, so that tests can change a field and pass the result through parseGroup
 * again.
 */
const record = {
  id: card.roomId,
  title: 'Ключи',
  description: '',
  revision: 1,
  createdAt: 1,
  updatedAt: 1,
  state: 'active',
  members: [member(anna, 'admin', 0), member(boris, 'member', 1)],
  purpose: { kind: 'together', tool: 'point', cardId: card.cardId, creator: anna },
};
const room = parseGroup(record);

test('a card belongs to one living room', () => {
  expect(matchesTogetherSharedRoom(card, boris, room)).toBe(true);
  expect(matchesTogetherSharedRoom(card, vera, room)).toBe(false);
  expect(matchesTogetherSharedRoom(card, boris, null)).toBe(false);
  // Boris stays a member in all of these, so it is the room that fails. In the last, the creator
  // is still there but no longer an admin.
  for (const change of [
    { id: '5'.repeat(32) },
    { state: 'left' },
    { secureLifecycle: { room: '6'.repeat(64), state: 'closing' } },
    { purpose: { ...record.purpose, cardId: '5'.repeat(32) } },
    { purpose: undefined },
    { members: [member(anna, 'member', 0), member(boris, 'admin', 1)] },
  ]) {
    expect(matchesTogetherSharedRoom(card, boris, parseGroup({ ...record, ...change }))).toBe(false);
  }
});

test('a photo card opens its thread', () => {
  const chat = createPhotoChat();
  // The default is taken at each call, so messages said in between count.
  const open = (root: ToolEntry, entries = chat.entries) =>
    readTogetherRoom(room, entries)({ ...card, root: entryRef(root) });
  const root = chat.root(anna);
  expect(open(root)).toMatchObject({ root, photoThread: { root } });
  const silent = chat.photo(anna);
  expect(open(silent)).toBeUndefined();
  // Whoever asks first leads the thread.
  chat.ask(boris, silent, { x: 0, y: 0 });
  expect(open(silent)).toBeUndefined();
  // A changed copy, so the chat keeps its own entry and only the list passed below has the deleted
  // one.
  const gone = { ...root, message: { ...root.message, deleted: true } };
  expect(open(root, [gone, ...chat.entries.slice(1)])).toBeUndefined();
});

test('a surprise card opens its surprise', () => {
  const chat = createPhotoChat();
  // Both kinds are made in the same way and differ only in the tool, which is what the refusal at
  // the end depends on.
  const start = (tool: 'surprise' | 'help') =>
    chat.say(anna, { text: encodeExperiment(createExperiment(tool, 'Праздник', '', ['Торт'], room.members, anna)) });
  // The tool in the purpose of the room, not the one on the card, decides whether readTogetherRoom
  // looks for photos or surprises.
  const surpriseRoom = parseGroup({ ...record, purpose: { ...record.purpose, tool: 'surprise' } });
  const open = (root: ToolEntry) =>
    readTogetherRoom(surpriseRoom, chat.entries)({ ...card, tool: 'surprise', root: entryRef(root) });
  const root = start('surprise');
  expect(open(root)).toMatchObject({ root, surpriseThread: { root: { entry: root } } });
  expect(open(start('help'))).toBeUndefined();
});
