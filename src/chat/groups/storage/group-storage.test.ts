import { expect, test, vi } from 'vitest';
import { watchNativeNotificationPolicy } from '@/android/reception/notification-policy';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { newPerson, signIn } from '../groups.fixture';
import { groupStorage } from './group-storage';
import { changeRecord, openRecord } from './sealed-record';

test('a changed list of groups is told to those who decide about notices, and nothing else is', async () => {
  const told = vi.fn();
  const stop = watchNativeNotificationPolicy(told);
  await groupStorage.change('roda.groups.v1:a', () => 'new');
  await groupStorage.change('roda.groups.v1:a', text => text);
  await groupStorage.change('roda.group-activity.v1:a', () => 'new');
  expect(told).toHaveBeenCalledTimes(1);
  await groupStorage.write([['roda.groups.v1:a', 'newer']], ['roda.groups.v1:a', 'old']);
  expect(told).toHaveBeenCalledTimes(1);
  await groupStorage.write([['roda.groups.v1:a', 'newer']], ['roda.groups.v1:a', 'new']);
  expect(told).toHaveBeenCalledTimes(2);
  stop();
});

test('changes of blobs follow each other, and a failed one stops none', async () => {
  await signIn(newPerson('Anna'));
  const key = `group-file:${'a'.repeat(64)}:outbox:1`;
  const failed = groupStorage.blobChange(key, () => {
    throw new Error('No');
  });
  const changes = ['a', 'b', 'c'].map(letter => groupStorage.blobChange(key, text => `${text ?? ''}${letter}`));
  await expect(failed).rejects.toThrow('No');
  expect(await Promise.all(changes)).toEqual(['a', 'ab', 'abc']);
});

test('a sealed record of any length comes back, and is written when it changes', async () => {
  await signIn(newPerson('Anna'));
  const identity = await getIdentity();
  const change = (update: (value: unknown) => unknown) => changeRecord(groupStorage, 'roda.test', identity, update);
  const long = 'x'.repeat(60_000);
  for (const value of [[1], { long }, { long, more: 2 }]) {
    const text = await change(() => value);
    expect(await openRecord(await groupStorage.get('roda.test'), identity)).toEqual(value);
    expect(await change(same => same)).toBe(text);
  }
  await change(() => undefined);
  expect(await groupStorage.get('roda.test')).toBeNull();
});
