import { idOf } from '@/basics/numbered-ids.fixture';
import { GroupHub } from '@/chat/groups/hub/group-hub';
import { groupStorage } from '@/chat/groups/storage/group-storage';
import { type Identity, makeIdentity } from '@/core/crypto/identity';
import { encryptLocal } from '@/core/crypto/local-sealing';
import { device } from '@/core/crypto/profile/device.fixture';
import type { Group } from '@/model/messages/groups/group-record';
import { createGroupWire, decodeGroupArchive, type GroupWireKind } from '@/model/messages/groups/group-wire';
import type { GroupMessage } from '@/model/messages/message-records';
import type { ServerClient } from '@/net/api/client/server-client';
import { randomBytes } from '@/platform/random';

const ROUNDS = 15;
const WARM_UP = 3;
const COMING = 10;

/**
 * What ten texts cost that come together into the open chat of a group of so many people, in which the user has written so many,
 * and most have read them: each round in milliseconds. The bare loop opens them, tells their authors, and stores the same.
 */
export async function timeComingTexts(
  identity: Identity,
  size: number,
  written: number,
): Promise<[bare: number, app: number][]> {
  const people = Array.from({ length: size }, (_, place) => (place ? makeIdentity(randomBytes) : identity));
  const stays = people.map(({ publicKey }, place) => ({ publicKey, epoch: idOf(place + 1) }));
  const members = stays.map(
    (stay, colorIndex) => ({ ...stay, name: 'Somebody', role: 'member', colorIndex, joinedAt: 1 }) as const,
  );
  const time = { createdAt: 1, updatedAt: 1 };
  const group: Group = {
    id: idOf(200),
    title: 'Crowd',
    description: '',
    revision: 1,
    ...time,
    state: 'active',
    members,
  };
  const [own, epoch, groupId] = [identity.publicKey, idOf(1), group.id];
  const wireOf = (place: number, kind: GroupWireKind, messageId: string, data: { [name: string]: unknown }) => {
    const said = { groupId, revision: 1, epoch: idOf(place + 1), kind, messageId, time: Date.now(), data };
    return createGroupWire({ ...said, members }, people[place]!, randomBytes, groupStorage.digest);
  };

  let seq = written;
  const toUser = { groupId, revision: 1, format: 2, expiresAt: 9e12, recipient: own, recipientEpoch: epoch } as const;
  const textFrom = async (place: number) => {
    const wire = await wireOf(place, 'text', idOf(1e6 + ++seq), { text: 'Hello' });
    const { id, kind, messageId, payload, deliveries } = wire;
    const author = { sender: stays[place]!.publicKey, senderEpoch: stays[place]!.epoch };
    return { ...toUser, ...author, seq, createdAt: Date.now(), id, kind, messageId, payload, capsule: deliveries[0] };
  };
  type Row = Awaited<ReturnType<typeof textFrom>>;

  let items: readonly Row[] = [];
  const deletions = { groupId, epoch, items: [], afterCursor: 0, hasMore: false };
  const page = { epoch, hiddenIds: [], visibilityRevision: 0, cutoff: 0, hasMore: false, deletions };
  const answers: { [path: string]: () => unknown } = {
    '/api/groups/policy': () => ({ protocol: 2, messageDeletion: 2, deliverySnapshot: 1 }),
    '/api/groups/history/delivery-snapshot': () => ({ items, deletions: [deletions] }),
    '/api/groups/history': () => ({ ...page, items }),
    '/api/groups/history/status': () => ({ epoch, serverTime: 5, items: [] }),
  };
  const server = {
    supportsGroupDeliverySnapshot: true,
    groupRequest: async (path: string, _body?: unknown) => answers[path.split('?')[0]!]?.() ?? { items: [] },
    groupDirectory: async (version: string) =>
      version ? { version, unchanged: true } : { version: 'a'.repeat(64), groups: [group] },
    close() {},
  };
  const hooks = { reuseUnchangedLocalHistory: true };
  const hub = new GroupHub(identity, server as unknown as ServerClient, groupStorage, randomBytes, hooks);
  await hub.initialize();
  const chat = hub.conversations.get(groupId)!;
  const recipients = stays.slice(1).map(({ publicKey }) => publicKey);
  const most = recipients.slice(size / 4);
  const texts = Array.from({ length: written }, (_, place): GroupMessage => {
    const author = { sender: own, senderEpoch: epoch };
    const remote = { ...toUser, ...author, wireId: idOf(2e6 + place), seq: place + 1, createdAt: place };
    const message = {
      id: idOf(place),
      author: own,
      senderEpoch: epoch,
      from: 'me',
      text: 'Hello',
      time: place,
    } as const;
    return { ...message, status: 'queued', recipients, deliveredTo: most, readBy: most, remote };
  });
  await chat.commit(texts);
  chat.setVisible(true);
  await hub.refresh(true);

  const head = () => [chat.historyKey, device.disk.get(chat.historyKey)!] as const;
  const lastPage = [...device.disk].findLast(([key]) => key.startsWith(`${chat.historyKey}:page:`))!;
  const store = () => groupStorage.write([lastPage, head()], head());
  const receiveBare = async (rows: readonly Row[]) => {
    for (const row of rows) await decodeGroupArchive(row, identity, groupId, epoch, groupStorage.digest);
    const receipts = [];
    for (const { messageId, sender } of rows) {
      receipts.push(
        await wireOf(0, 'receipt', messageId, { targetAuthor: sender, ids: [messageId], stage: 'delivered' }),
      );
    }
    await groupStorage.write([lastPage, head(), ['receipts', encryptLocal(receipts, identity, randomBytes)]], head());
    for (const receipt of receipts) await server.groupRequest('/api/groups/history/send', receipt);
    await store();
  };

  const times: [bare: number, app: number][] = [];
  for (let round = 1; round <= WARM_UP + ROUNDS; round++) {
    const rows: Row[] = [];
    for (let place = 1; place <= COMING; place++) rows.push(await textFrom(place));
    const start = performance.now();
    await receiveBare(rows);
    const middle = performance.now();
    items = rows;
    await hub.refresh(true);
    const end = performance.now();
    if (chat.unread !== COMING * round || chat.controls.length) throw new Error('Not all has come in.');
    if (round > WARM_UP) times.push([middle - start, end - middle]);
  }
  hub.close();
  return times;
}
