import { expect, test } from 'vitest';
import { sharedTime } from '@/basics/shared-time';
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import type { TogetherSharedCardRecord } from '@/model/activities/shared-cards/card-text';
import { sharedRoom } from './shared-room';

const [anna, boris] = ['a'.repeat(64), 'b'.repeat(64)];
const id = '1'.repeat(32);
const root = { author: anna, id };
const card: TogetherSharedCardRecord = {
  v: 1,
  roomId: id,
  cardId: id,
  tool: 'point',
  creator: anna,
  root,
  title: 'Key',
};

test.each<[what: string, minutesAgo: number, more: object | undefined, isLoading: boolean]>([
  ['that is just coming', 1, {}, true],
  ['that never came', 600, {}, false],
  ['that may be further back', 600, { archive: { isKnown: true, hasOlder: true } }, true],
  ['that was deleted', 1, { messages: [{ ...root, deleted: true }] }, false],
  ['in a room that just begins', 1, undefined, true],
  ['in a room that nobody knows', 600, undefined, false],
])('a card waits for a photo that may come: one %s', (_, minutesAgo, more, isLoading) => {
  const purpose = { kind: 'together', tool: 'point', cardId: id, creator: anna };
  const members = [anna, boris].map(publicKey => ({ publicKey, role: publicKey === anna ? 'admin' : 'member' }));
  const chat = { publicKey: boris, messages: [], archive: { isKnown: true }, ...more };
  const hub = {
    publicKey: boris,
    historyBootstrapped: true,
    groups: more ? [{ id, state: 'active', purpose, members }] : [],
    conversations: new Map([[id, chat]]),
  };
  const room = sharedRoom(card, hub as unknown as GroupHub, sharedTime() - minutesAgo * 60_000);
  expect([room.discussion, room.isLoading]).toEqual([undefined, isLoading]);
});
