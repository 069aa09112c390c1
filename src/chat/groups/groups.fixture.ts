import { onTestFinished } from 'vitest';
import { raceAbort } from '@/basics/abort';
import { idOf } from '@/basics/numbered-ids.fixture';
import { type Identity, makeIdentity } from '@/core/crypto/identity';
import { resetDevice, somebody } from '@/core/crypto/profile/device.fixture';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import type { Group, GroupMember } from '@/model/messages/groups/group-record';
import type { GroupMessage } from '@/model/messages/message-records';
import { ServerRequestError } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import type { ServerEvent } from '@/net/events/server-events';
import { randomBytes } from '@/platform/random';
import type { GroupConversation } from './conversation/group-conversation';
import { GroupHub } from './hub/group-hub';
import type { GroupDeliveryCursor, GroupHubHooks } from './hub/hub-records';
import { groupStorage } from './storage/group-storage';

export { idOf };

export type Person = Identity & { readonly name: string };

export function newPerson(name: string): Person {
  return { name, ...makeIdentity(randomBytes) };
}

/** The epochs are those of `idOf`, counted from 1 in the order of the people; the first one is the administrator. */
export function groupOf(people: readonly Person[], more: Partial<Group> = {}): Group {
  const members = people.map(({ publicKey, name }, place): GroupMember => {
    const role = place ? 'member' : 'admin';
    return { publicKey, name, role, epoch: idOf(place + 1), colorIndex: place, joinedAt: 1 };
  });
  const time = { createdAt: 1, updatedAt: 1 };
  return { id: idOf(100), title: 'Friends', description: '', revision: 1, ...time, state: 'active', members, ...more };
}

/** A message as the history holds it. `author` has the place of its epoch in `groupOf`. */
export function messageOf(
  number: number,
  author: Person,
  epoch: number,
  more: Partial<GroupMessage> = {},
): GroupMessage {
  return {
    id: idOf(number),
    author: author.publicKey,
    senderEpoch: idOf(epoch),
    from: 'peer',
    text: `Text ${number}`,
    status: 'delivered',
    time: number,
    ...more,
  };
}

/** Makes `person` the one who is signed in on this device, which is new. */
export async function signIn(person: Person): Promise<void> {
  resetDevice();
  await nativeProfile.initialize();
  const { publicKey, secretKey, historyKey, name } = person;
  const { url, values } = somebody(name);
  const own = values.map(([key, text]) => [key.replace(/[0-9a-f]{64}/, publicKey), text] as const);
  await nativeProfile.commit({ publicKey, secretKey, historyKey }, name, url, own as typeof values);
}

export type ServerAnswer = (request: { body: never; query: URLSearchParams }) => unknown;

/**
 * A server that says what the test tells it, by path without the query: `answers['/api/groups/history/ack'] = () => …`. What
 * it isn't told is empty, and `requests` has all that was asked.
 */
export function scriptedServer(groups: readonly Group[] = []) {
  const server = {
    /** What the directory lists. */
    groups,
    requests: [] as { path: string; query: URLSearchParams; body: unknown }[],
    answers: {} as { [path: string]: ServerAnswer },
    /** Tells the client of a change, as the server does. */
    tell: (_event: ServerEvent) => {},
    sent: (path: string) => server.requests.filter(request => request.path === path).map(({ body }) => body),
  };
  /** The memberships for which deletions were asked, by group. */
  const epochs = new Map<string | null, string>();
  const noDeletions = (groupId: string | null, after: number) => {
    return { groupId, epoch: epochs.get(groupId), items: [], afterCursor: after, hasMore: false };
  };
  const nothing: { [path: string]: ServerAnswer } = {
    '/api/groups/policy': () => ({ protocol: 2, messageDeletion: 2, deliverySnapshot: 1, retentionDays: 30 }),
    '/api/groups': () => ({ groups: structuredClone(server.groups), version: '' }),
    '/api/groups/history/delivery-snapshot': ({ body }) => {
      const { rooms } = body as { rooms: GroupDeliveryCursor[] };
      for (const { groupId, epoch } of rooms) epochs.set(groupId, epoch);
      return { items: [], deletions: rooms.map(({ groupId, after }) => noDeletions(groupId, after)) };
    },
    '/api/groups/history': ({ query }) => {
      const deletions = noDeletions(query.get('groupId'), Number(query.get('deletionAfter')));
      const visibility = { visibilityRevision: 0, cutoff: 0, hiddenIds: [] };
      const { epoch } = deletions;
      return { epoch, items: [], hasMore: false, ...visibility, serverTime: Date.now(), retentionDays: 30, deletions };
    },
    '/api/groups/history/deletions': ({ query }) => noDeletions(query.get('groupId'), Number(query.get('after'))),
    '/api/groups/history/inbox': () => ({ items: [] }),
    '/api/groups/inbox': () => ({ items: [] }),
  };
  async function request(address: string, body?: unknown, signal?: AbortSignal): Promise<unknown> {
    const { pathname: path, searchParams: query } = new URL(address, 'http://server');
    server.requests.push({ path, query, body });
    // A reply takes its time, and is a record of its own.
    await Promise.resolve();
    signal?.throwIfAborted();
    const answer = server.answers[path] ?? nothing[path] ?? (() => ({ ok: true }));
    const reply = Promise.resolve(answer({ body: structuredClone(body) as never, query }));
    return structuredClone(await raceAbort(reply, signal, 'Aborted.'));
  }
  const client = {
    groupRequest: request,
    groupDirectory: (version = '', together = false) =>
      request(`/api/groups?directory=${version}${together ? '&includeTogether=true' : ''}`),
    supportsGroupDeliverySnapshot: true,
    watchEvents(listener: typeof server.tell) {
      server.tell = listener;
      return () => {};
    },
    close() {},
  };
  return Object.assign(server, { client: client as unknown as ServerClient });
}

export function refusal(status: number, message = 'No.'): Error {
  return new ServerRequestError(message, status);
}

/** The groups of whoever is signed in, on this device. Another one is what the app has after a restart. Closes with the test. */
export async function newHub(client: ServerClient, hooks: GroupHubHooks = {}): Promise<GroupHub> {
  const hub = new GroupHub(await getIdentity(), client, groupStorage, randomBytes, hooks);
  onTestFinished(() => hub.close());
  return hub;
}

/** Signs `person` in, whose server lists this group, and opens its chat. */
export async function newGroupChat(person: Person, group: Group, hooks: GroupHubHooks = {}) {
  await signIn(person);
  const server = scriptedServer([group]);
  const hub = await newHub(server.client, hooks);
  await hub.initialize();
  return { hub, server, chat: hub.conversations.get(group.id) as GroupConversation };
}
