import { idOf } from '@/basics/numbered-ids.fixture';
import { GroupConversation } from '@/chat/groups/conversation/group-conversation';
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import { groupStorage } from '@/chat/groups/storage/group-storage';
import { makeIdentity } from '@/core/crypto/identity';
import type { Group } from '@/model/messages/groups/group-record';
import type { GroupMessage } from '@/model/messages/message-records';
import { randomBytes } from '@/platform/random';

const identity = makeIdentity(randomBytes);
const keys = [identity.publicKey, ...Array.from({ length: 9 }, () => makeIdentity(randomBytes).publicKey)];

const members = keys.map((publicKey, place) => {
  return {
    publicKey,
    name: `${place}`,
    role: 'member',
    epoch: idOf(place + 1),
    colorIndex: place,
    joinedAt: 1,
  } as const;
});

function messageOf(number: number, groupId: string): GroupMessage {
  const place = 1 + (number % 9);
  const [author, senderEpoch] = [keys[place]!, idOf(place + 1)];
  const recipients = keys.filter(key => key !== author);
  const text = `Сообщение ${number}: увидимся завтра у входа?`;
  const time = { createdAt: number, expiresAt: 9e12 };
  const wire = { groupId, wireId: idOf(1e7 + number), revision: 1, seq: number, payloadKey: 'ab'.repeat(32) };
  const own = { recipient: identity.publicKey, recipientEpoch: idOf(1) };
  const remote = { format: 2, ...wire, ...time, sender: author, senderEpoch, ...own } as const;
  return {
    id: idOf(number),
    author,
    senderEpoch,
    from: 'peer',
    text,
    status: 'delivered',
    time: number,
    recipients,
    remote,
  };
}

/** How long the page stood still at most while `work` ran. */
async function longestHold(work: () => Promise<unknown>): Promise<number> {
  const { port1, port2 } = new MessageChannel();
  let [last, longest, isOn] = [performance.now(), 0, true];
  const tick = () => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
    if (isOn) port2.postMessage(0);
  };
  port1.onmessage = tick;
  port2.postMessage(0);
  await work();
  tick();
  isOn = false;
  port1.close();
  return longest;
}

/** The chat of a group of ten after so many messages: what the next ones cost, each in milliseconds. */
export async function holdsAfter(length: number): Promise<number[]> {
  const id = idOf(length);
  const summary: Group = {
    ...{ id, title: 'Group', description: '', revision: 1, createdAt: 1, updatedAt: 1 },
    ...{ state: 'active', members: [...members] },
  };
  const hub = { identity, publicKey: identity.publicKey, storage: groupStorage, hooks: {}, assertOpen() {}, emit() {} };
  const open = async () => {
    const chat = new GroupConversation(hub as unknown as GroupHub, summary, idOf(1));
    await chat.load();
    return chat;
  };
  const first = await open();
  await first.commit(Array.from({ length }, (_, number) => messageOf(number + 1, id)));
  const chat = await open();
  const holds: number[] = [];
  for (let next = 1; next <= 60; next++) {
    holds.push(await longestHold(() => chat.commit([messageOf(length + next, id)])));
  }
  return holds;
}
