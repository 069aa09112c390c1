/*
 * Pins down how a receipt is read and what it does to messages. The two tables give parseReceipt
 * accepted and refused data; the last test chains applyReceipt calls, where the next step starts
 * from the result of an earlier one, so their order matters.
 */
import { expect, test } from 'vitest';
import { idOf } from '@/basics/numbered-ids.fixture';
import { messageOf } from '@/model/messages/local/stored-chat.fixture';
import { applyReceipt, parseReceipt } from './receipt-records';

/**
 * Counts from idOf(0). A list of 100 is accepted below, and one of 101 is refused.
 */
const ids = (count: number) => Array.from({ length: count }, (_, seed) => idOf(seed));
const packetId = idOf(500);

// In the third case `previewReadIds` supplies both `ids` and `previewIds`, while `messageId` is
// merely the id of the packet itself.
test.each<[object, object]>([
  [
    { messageId: idOf(1), sentBy: 'another version' },
    { ids: [idOf(1)], read: false },
  ],
  [
    { messageId: idOf(1), messageIds: [idOf(1), idOf(2)], status: 'read', previewIds: [idOf(2)] },
    { ids: [idOf(1), idOf(2)], read: true, previewIds: [idOf(2)] },
  ],
  [
    { messageId: packetId, status: 'read', previewReadIds: ids(100) },
    { ids: ids(100), read: true, previewIds: ids(100) },
  ],
])('a receipt tells what it covers (%#)', (data, receipt) => {
  expect(parseReceipt(data as never, packetId)).toEqual(receipt);
});

const wrongReceipt = 'Неверное подтверждение сообщения.';
const wrongPreview = 'Неверное подтверждение просмотра вложения.';

// A list of ids must begin with `messageId` and hold no duplicates. `previewIds` needs status
// 'read' and may name only ids that the receipt covers.
test.each<[string, object]>([
  [wrongReceipt, {}],
  [wrongReceipt, { messageId: idOf(1), messageIds: [idOf(2), idOf(1)] }],
  [wrongReceipt, { messageId: idOf(1), messageIds: [idOf(1), idOf(1)] }],
  [wrongReceipt, { messageId: idOf(0), messageIds: ids(101) }],
  [wrongReceipt, { messageId: idOf(1), messageIds: [] }],
  [wrongReceipt, { messageId: idOf(10).toUpperCase() }],
  [wrongReceipt, { messageId: idOf(1), status: 'seen' }],
  [wrongReceipt, { messageId: idOf(1), previewIds: [idOf(1)] }],
  [wrongReceipt, { messageId: idOf(1), status: 'read', previewIds: [idOf(2)] }],
  [wrongPreview, { messageId: idOf(1), status: 'read', previewReadIds: [idOf(2)] }],
  [wrongPreview, { messageId: packetId, status: 'read', previewReadIds: [idOf(2)], messageIds: [packetId] }],
  [wrongPreview, { messageId: packetId, status: 'read', previewReadIds: [packetId] }],
  [wrongPreview, { messageId: packetId, status: 'read', previewReadIds: [] }],
])('%s (%#)', (failure, data) => {
  expect(() => parseReceipt(data as never, packetId)).toThrow(failure);
});

test('a message only ever moves on, and only an own one', () => {
  const [text, photo, theirs] = [messageOf('1'), messageOf('2', { attachment: {} as never }), messageOf('3')];
  const messages = [text, photo, { ...theirs, from: 'peer' as const }];
  const all = messages.map(message => message.id);

  // The last argument marks all three as previews, yet only the photo gets `readAt` 5: the text
  // has no attachment, and the third is the peer's.
  const seen = applyReceipt(messages, all, true, 5, all);
  expect(seen).toEqual([text, { ...photo, readAt: 5 }, messages[2]]);

  // A later delivery receipt raises the status but doesn't take back that the photo was read.
  const delivered = applyReceipt(seen, all, false, 6);
  expect(delivered.map(({ status, readAt }) => [status, readAt])).toEqual([
    ['delivered', undefined],
    ['delivered', 5],
    ['sent', undefined],
  ]);

  // Without the preview list the text is now read at 7, while the photo keeps its earlier 5.
  const read = applyReceipt(delivered, all, true, 7);
  expect(read.map(message => message.readAt)).toEqual([7, 5, undefined]);
  // When nothing changes the same array comes back, so a caller can tell by identity.
  expect(applyReceipt(read, all, true, 8)).toBe(read);
  expect(applyReceipt(read, all, false, 8)).toBe(read);
});
