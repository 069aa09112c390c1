import { beforeEach, expect, test, vi } from 'vitest';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import { provideNativeModule } from '@/native/find-module.memory';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { badgeDeliveries, recordBadgeDelivery, settleBadgeDeliveries } from './delivered-list';
import { clearReadNotifications, setAppBadge } from './native-badge';

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

test('each message is listed once until the server knows, and a damaged list holds none back', async () => {
  const identity = await getIdentity();
  const key = `roda.badge-deliveries.v1:${identity.publicKey}`;
  await Promise.all(['a', 'b', 'a'].map(id => recordBadgeDelivery(identity, id)));
  expect(await badgeDeliveries(identity)).toEqual(['a', 'b']);
  await keyValueStore.setItem(key, 'damaged');
  await recordBadgeDelivery(identity, 'c');
  expect(await badgeDeliveries(identity)).toEqual(['c']);
  await settleBadgeDeliveries(identity, ['a', 'c']);
  expect(keyValueStore.entries.has(key)).toBe(false);
});

test('the phone gets whole numbers, and ids in portions', async () => {
  const setBadge = vi.fn(async () => {});
  const clearReadMessages = vi.fn(async (_owner: string, _ids: string[]) => {});
  provideNativeModule('RuzeZivuvorIzovera', { setBadge, clearReadMessages });
  for (const count of [-3, 2.9, 5_000_000]) await setAppBadge(count);
  expect(setBadge.mock.calls).toEqual([[0], [2], [999_999]]);
  await clearReadNotifications('owner', Array(2500).fill('id'));
  expect(clearReadMessages.mock.calls.map(([, ids]) => ids.length)).toEqual([1000, 1000, 500]);
});
