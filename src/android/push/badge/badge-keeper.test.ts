import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { idOf } from '@/basics/numbered-ids.fixture';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import type { SocialLetter } from '@/model/letters/social-letter';
import type { ChatMessage, GroupMessage } from '@/model/messages/message-records';
import { provideNativeModule } from '@/native/find-module.memory';
import { appState } from '@/platform/app-state.memory';
import type { Notice } from '@/platform/notices';
import { notices } from '@/platform/notices.memory';
import { type BadgeGroups, type BadgeHub, keepBadge, showBadgeUnkept } from './badge-keeper';
import { badgeDeliveries, recordBadgeDelivery } from './delivered-list';

const PEER = 'b'.repeat(64);
const event = (number: number) => `p:${PEER}:${idOf(number)}`;
const received = (number: number, readAt?: number) =>
  ({ id: idOf(number), from: 'peer', text: '', time: number, ...(readAt && { readAt }) }) as ChatMessage;

type Report = { count: number; known: string[]; read: string[]; reconcileCursor?: string };

let reports: Report[];
/** What the server counts beside this device. */
let elsewhere: number;
let badge: number | undefined;
let cleared: string[];
const chat = { messages: [] as ChatMessage[] };
const dialog = { contact: { publicKey: PEER, name: 'Анна' }, initialized: true, conversation: chat };
let hub: BadgeHub & { closed: boolean; calls: { isCalling: boolean }; server: string; blocked: ReadonlySet<string> };
let groups: BadgeGroups & { online: boolean };
let letters: readonly SocialLetter[];
let keeper: ReturnType<typeof keepBadge>;

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
  vi.useFakeTimers();
  appState.change('active');
  reports = [];
  elsewhere = 0;
  cleared = [];
  badge = undefined;
  provideNativeModule('RuzeZivuvorIzovera', {
    setBadge: async (count: number) => {
      badge = count;
    },
    clearReadMessages: async (_owner: string, ids: string[]) => void cleared.push(...ids),
  });
  const notificationBadge = async (_installation: string, report?: Report) => {
    if (report) reports.push(report);
    return { revision: reports.length, count: (report?.count ?? 0) + elsewhere, cursor: 'c' };
  };
  chat.messages = [received(1, 5), received(2), received(3)];
  hub = {
    identity: await getIdentity(),
    api: { notificationBadge } as never,
    server: 'online',
    closed: false,
    calls: { isCalling: false },
    blocked: new Set(),
    dialogs: new Map([[PEER, dialog]]),
    alerts: { homeAlerts: () => ({ text: chat.messages.filter(({ readAt }) => !readAt).length, voice: 0, missed: 1 }) },
  };
  groups = { publicKey: hub.identity!.publicKey, online: true, error: '', conversations: new Map() };
  letters = [];
  keeper = keepBadge(
    hub,
    () => groups,
    () => ({ letterOwner: hub.identity!.publicKey, letters }),
  );
});
afterEach(() => {
  keeper.close();
  vi.useRealTimers();
});

const pause = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds);

test('the badge shows what is unread or missed here, and what else the server counts', async () => {
  elsewhere = 2;
  await pause(400);
  expect(badge).toBe(5);
  expect(reports).toMatchObject([{ count: 3, known: [1, 2, 3].map(event), read: [event(1)], reconcileCursor: 'c' }]);
  expect(cleared).toEqual([event(1)]);

  chat.messages = [chat.messages[0]!, received(2, 6), chat.messages[2]!];
  keeper.update();
  await pause(0);
  expect([badge, cleared]).toEqual([4, [event(1), event(2)]]);
  await pause(400);
  expect(reports.at(-1)).toMatchObject({ count: 2, read: expect.arrayContaining([event(2)]) });

  hub.closed = true;
  keeper.close();
  expect(badge).toBe(0);
});

test('groups count where the user is a member now, once they have been looked at', async () => {
  const owner = hub.identity!.publicKey;
  const sent = { id: idOf(4), from: 'peer', author: PEER, text: '', time: 4, remote: { wireId: idOf(5) } };
  const groupEvent = `g:${idOf(1)}:${PEER}:${idOf(5)}`;
  const chat = (unread: number, epoch = 'now', purpose?: object) => ({
    ...{ unread, epoch, messages: [sent as GroupMessage] },
    summary: { title: 'Дача', state: 'active', purpose, members: [{ publicKey: owner, epoch: 'now' }] } as never,
  });
  const joined = chat(2);
  const earlier = chat(7, 'earlier');
  const ofEvent = chat(1, 'now', { kind: 'together' });
  groups = { ...groups, online: false };
  await pause(400);
  expect(badge).toBeUndefined();
  groups = {
    ...groups,
    online: true,
    conversations: new Map([joined, earlier, ofEvent].map((one, at) => [idOf(at + 1), one])),
  };
  keeper.update();
  await pause(400);
  expect(badge).toBe(6);
  expect(reports.at(-1)!.known).toContain(groupEvent);

  joined.unread = 0;
  joined.messages = [{ ...joined.messages[0]!, readAt: 6 }];
  keeper.update();
  await pause(400);
  expect([badge, cleared.at(-1)]).toEqual([4, groupEvent]);
  expect(reports.at(-1)!.read).toEqual([groupEvent]);
});

test('a letter to open together counts until it was seen', async () => {
  const waiting = { id: idOf(6), peer: PEER, from: 'peer', mode: 'together' } as SocialLetter;
  letters = [waiting, { ...waiting, id: idOf(7), mode: 'support' }];
  await pause(400);
  expect(badge).toBe(4);
  letters = [{ ...waiting, recipientSeenAt: 5 }, letters[1]!];
  keeper.update();
  await pause(400);
  expect([badge, cleared.at(-1), reports.at(-1)!.read]).toEqual([3, event(6), [event(6)]]);

  const other = 'c'.repeat(64);
  letters = [...letters, { ...waiting, id: idOf(8), peer: other }];
  keeper.update();
  await pause(400);
  expect(badge).toBe(4);
  hub.blocked = new Set([other]);
  keeper.update();
  await pause(400);
  expect([badge, cleared.at(-1)]).toEqual([3, `p:${other}:${idOf(8)}`]);
});

test('the notice of a message goes that its author has taken back', async () => {
  await pause(400);
  chat.messages = [...chat.messages.slice(0, 2), { ...received(3), deleted: true }];
  keeper.update();
  await pause(400);
  expect(cleared).toEqual([event(1), event(3)]);
});

test('work in the background withdraws what was read elsewhere, and shows no number once it is sure of that', async () => {
  keeper.close();
  cleared = [];
  await showBadgeUnkept(hub, groups, letters);
  expect([badge, cleared]).toEqual([3, [event(1)]]);
  hub.alerts.homeAlerts = () => ({ text: 0, voice: 0, missed: 0 });
  for (const doubt of [{ calls: { isCalling: true } }, { server: 'offline' }]) {
    await showBadgeUnkept({ ...hub, ...doubt }, groups, letters);
  }
  await showBadgeUnkept(hub, { ...groups, online: false }, letters);
  notices.allowed = 'granted';
  const call = { id: 'call', data: { call: idOf(4) } } as unknown as Notice;
  await notices.show(call);
  await showBadgeUnkept(hub, groups, letters);
  expect(badge).toBe(3);
  await notices.withdraw([call.id]);
  // An earlier process told of somebody who was blocked or removed on another device since, and of a group that was left.
  for (const gone of [`p:${'c'.repeat(64)}:${idOf(5)}`, `g:${idOf(6)}:${PEER}:${idOf(7)}`]) {
    await notices.show({ id: gone, data: { event: gone } } as unknown as Notice);
  }
  await showBadgeUnkept(hub, groups, letters);
  expect(badge).toBe(0);
});

test('the server learns in portions of what was delivered, and only then is it forgotten', async () => {
  const identity = await getIdentity();
  chat.messages = Array.from({ length: 150 }, (_, place) => received(3000 + place, 9));
  await pause(400);
  // It knew nothing of this device.
  expect(reports[0]!.known).toHaveLength(150);
  for (const number of [7, 8]) await recordBadgeDelivery(identity, event(number));
  hub.api!.notificationBadge = async () => {
    throw new Error('offline');
  };
  await pause(400);
  expect(await badgeDeliveries(identity)).toEqual([event(7), event(8)]);
  hub.api!.notificationBadge = async (_installation, report) => {
    if (report) reports.push(report as Report);
    return { revision: 1, count: 3 };
  };
  chat.messages = [...chat.messages, ...Array.from({ length: 1999 }, (_, place) => received(100 + place, 9))];
  keeper.update();
  await pause(400);
  expect(reports.slice(1).map(({ known }) => known.length)).toEqual([1000, 1000, 1]);
  expect(await badgeDeliveries(identity)).toEqual([]);
});

test('while one message comes after the other the server hears of them, too', async () => {
  const identity = await getIdentity();
  await pause(400);
  for (let number = 10; number < 20; number++) {
    await recordBadgeDelivery(identity, event(number));
    await pause(100);
  }
  expect(reports.length).toBeGreaterThan(1);
  expect((await badgeDeliveries(identity)).length).toBeLessThan(5);
});
