import { beforeEach, expect, test, vi } from 'vitest';
import { GROUP_DELETION_MARKER_LIMIT } from '@/model/messages/groups/group-record';
import type { GroupMessage } from '@/model/messages/message-records';
import type { StagedMessage } from '@/secure/lifecycle/staged/archive';
import { groupOf, idOf, messageOf, newGroupChat, newPerson, type Person } from '../groups.fixture';
import { askDeletionStatus } from './deletion-status';

const [anna, boris] = [newPerson('Anna'), newPerson('Boris')];
const group = groupOf([anna, boris]);
const relay = vi.hoisted(() => ({ sent: [] as unknown[], staged: [] as StagedMessage[] }));

vi.mock('@/secure/protocol/chat/active-rule', async importOriginal => ({
  ...(await importOriginal<object>()),
  checkSecureChat: async () => true,
}));
vi.mock('@/secure/protocol/chat/sending', async importOriginal => ({
  ...(await importOriginal<object>()),
  sendSecureChat: async (...[, , , message]: unknown[]) => relay.sent.push(message) > 0,
}));
vi.mock('@/secure/protocol/chat/staged', () => ({
  async clearStagedSecureChat(...[, , note]: [unknown, unknown, (staged: StagedMessage[]) => Promise<void>]) {
    await note(relay.staged);
    relay.staged = [];
  },
}));

beforeEach(() => void Object.assign(relay, { sent: [], staged: [] }));

function secure(number: number, author: Person, more: Partial<GroupMessage> = {}): GroupMessage {
  const isOwn = author === anna;
  const place = { room: 'a'.repeat(64), senderDevice: idOf(1) };
  return messageOf(number, author, isOwn ? 1 : 2, { from: isOwn ? 'me' : 'peer', secure: place, ...more });
}

test('the others hear of a deletion by the secure road, and only of own messages that nobody has read', async () => {
  const { chat, server } = await newGroupChat(anna, group);
  const [own, read, theirs] = [secure(1, anna), secure(2, anna, { readAt: 5 }), secure(3, boris)];
  await chat.commit([own, read, theirs, messageOf(4, boris, 2)]);
  for (const message of [read, theirs]) {
    expect(await askDeletionStatus(chat, [message])).toMatchObject({ canDeleteForAll: false });
    await expect(chat.deleteMessages([own, message], 'all')).rejects.toThrow('только свои непрочитанные');
  }
  await expect(chat.deleteMessages(chat.messages)).rejects.toThrow('Выберите отдельно');
  await chat.deleteMessages([own], 'all');
  const data = expect.objectContaining({ targetAuthor: anna.publicKey, ids: [own.id] });
  await vi.waitFor(() => expect(relay.sent).toEqual([expect.objectContaining({ type: 'delete', data })]));
  expect(chat.messages.map(({ deleted = false }) => deleted)).toEqual([true, false, false, false]);
  expect(server.sent('/api/groups/history/delete')).toEqual([]);
});

test('a cleared chat hides what has not come in yet, or nothing at all', async () => {
  const { chat } = await newGroupChat(anna, group);
  await chat.commit([secure(1, boris)]);
  relay.staged = Array.from({ length: GROUP_DELETION_MARKER_LIMIT }, (_, number) => {
    return { id: idOf(number + 10), sender: boris.publicKey };
  });
  await expect(chat.deletions.clear()).rejects.toThrow('Достигнут лимит меток');
  expect([chat.messages[0]!.text, relay.staged.length]).toEqual(['Text 1', GROUP_DELETION_MARKER_LIMIT]);
  relay.staged.length = 1;
  await chat.deletions.clear();
  await chat.commit([secure(10, boris)]);
  expect(chat.messages.map(({ text, deleted }) => [text, deleted])).toEqual(Array(2).fill(['', true]));
});
