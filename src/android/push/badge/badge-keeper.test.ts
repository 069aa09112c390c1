import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import type { ChatMessage } from '@/model/messages/message-records';
import { provideNativeModule } from '@/native/find-module.memory';
import { appState } from '@/platform/app-state.memory';
import { type BadgeHub, keepBadge } from './badge-keeper';
import { badgeDeliveries, recordBadgeDelivery } from './delivered-list';

const PEER = 'b'.repeat(64);
const idOf = (number: number) => number.toString(16).padStart(32, '0');
const event = (number: number) => `p:${PEER}:${idOf(number)}`;
const received = (number: number, readAt?: number) =>
  ({ id: idOf(number), from: 'peer', text: '', time: number, ...(readAt && { readAt }) }) as ChatMessage;

type Report = { count: number; known: string[]; read: string[]; reconcileCursor?: string };

let reports: Report[];
/** What the server counts beside this device. */
let elsewhere: number;
let badge: number | undefined;
let cleared: string[];
const dialog = { contact: { publicKey: PEER, name: 'Анна' }, initialized: true, messages: [] as ChatMessage[] };
let hub: BadgeHub & { closed: boolean };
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
  dialog.messages = [received(1, 5), received(2), received(3)];
  hub = {
    identity: await getIdentity(),
    api: { notificationBadge } as never,
    server: 'online',
    closed: false,
    blocked: new Set(),
    dialogs: new Map([[PEER, dialog]]),
    homeAlerts: () => ({ text: dialog.messages.filter(({ readAt }) => !readAt).length, voice: 0, missed: 1 }),
  };
  keeper = keepBadge(hub);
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

  dialog.messages = [dialog.messages[0]!, received(2, 6), dialog.messages[2]!];
  keeper.update();
  await pause(0);
  expect([badge, cleared]).toEqual([4, [event(1), event(2)]]);
  await pause(400);
  expect(reports.at(-1)).toMatchObject({ count: 2, read: expect.arrayContaining([event(2)]) });

  hub.closed = true;
  keeper.close();
  expect(badge).toBe(0);
});

test('the server learns in portions of what was delivered, and only then is it forgotten', async () => {
  const identity = await getIdentity();
  await pause(400);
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
  dialog.messages = [...dialog.messages, ...Array.from({ length: 1999 }, (_, place) => received(100 + place, 9))];
  keeper.update();
  await pause(400);
  expect(reports.slice(1).map(({ known }) => known.length)).toEqual([1000, 1000, 1]);
  expect(await badgeDeliveries(identity)).toEqual([]);
});
