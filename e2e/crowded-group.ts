import { idOf } from '@/basics/numbered-ids.fixture';
import { GroupConversation } from '@/chat/groups/conversation/group-conversation';
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import { groupStorage } from '@/chat/groups/storage/group-storage';
import { type Group, memberEpoch } from '@/model/messages/groups/group-record';
import type { GroupMessage } from '@/model/messages/message-records';
import { groupOf, newGroup } from '../server/testing/test-group';
import type { Filling } from './people';

const HOUR = 3_600_000;
const words = 'we could go to the lake on Sunday if it does not rain and take the old boat'.split(' ');

/** What everybody has said in turn, one an hour, up to an hour ago. */
function talk(group: Group, count: number): GroupMessage[] {
  const now = Date.now();
  const keys = group.members.map(({ publicKey }) => publicKey);
  const [own = ''] = keys;
  return Array.from({ length: count }, (_, index): GroupMessage => {
    const author = keys[index % keys.length]!;
    const senderEpoch = memberEpoch(group, author)!;
    const time = now - (count - index) * HOUR;
    const recipients = keys.filter(key => key !== author);
    const wire = {
      groupId: group.id,
      wireId: idOf(1e6 + index),
      revision: 1,
      seq: index + 1,
      payloadKey: 'ab'.repeat(32),
    };
    const ends = { sender: author, senderEpoch, recipient: own, recipientEpoch: memberEpoch(group, own)! };
    return {
      ...{ id: idOf(index + 1), author, senderEpoch, time, recipients, status: 'delivered' },
      ...(author === own
        ? { from: 'me', deliveredTo: recipients, readBy: recipients }
        : { from: 'peer', readAt: now, readReceiptSent: true, serverReadSent: true }),
      text: `No. ${index + 1}: ${words.slice(0, 1 + (index % words.length)).join(' ')}`,
      remote: { format: 2, ...wire, ...ends, createdAt: time, expiresAt: now + 1e9 },
    };
  });
}

/** A group that somebody has made for all their contacts, and in which so much was said already. */
export function crowdedGroup(messages: number): Filling {
  return async ({ at, vault: { identity } }, people) => {
    // Their app has told the name long ago: it comes into no open chat.
    await at.post('/api/groups/profile', { name: at.name, revision: 0 });
    const id = await newGroup(
      at,
      people.map(other => other.at),
    );
    const { items } = (await at.get('/api/groups/invitations')).body;
    for (const { id, state } of items) await at.post('/api/groups/invitations/ack', { id, state });
    const group = await groupOf(at, id);
    const hub = { identity, publicKey: at.key, storage: groupStorage, hooks: {}, assertOpen() {}, emit() {} };
    const chat = new GroupConversation(hub as unknown as GroupHub, group, memberEpoch(group, at.key)!);
    await chat.load();
    await chat.commit(talk(group, messages));
  };
}
