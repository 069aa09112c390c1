import { expect, test } from 'vitest';
import { createCallService } from './call-service';

test('people hear once in each call that they can talk, unless sounds are off', async () => {
  const played: string[] = [];
  const service = createCallService(async address => played.push(address));
  for (const [session, sound] of [
    ['a', true],
    ['a', true],
    ['b', false],
    ['b', true],
  ] as const) {
    await service.callConnectedSound?.(session, sound);
  }
  expect(played).toHaveLength(1);
  // Also for calls that it never heard of.
  await service.finishCall('c');
  await service.finishCall('a');
  await service.callConnectedSound?.('a', true);
  expect(played).toHaveLength(2);
});
