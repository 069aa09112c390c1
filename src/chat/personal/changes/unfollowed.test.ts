import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { connectPhones, newPhone, restartableServer } from '../phones.fixture';

const HOUR = 3_600_000;
const at = (latitude: number) => ({ latitude, longitude: 37, accuracy: 10, updatedAt: Date.now() });

test('who is blocked learns that the place is no longer shared, and follows nobody once they are let in again', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'rivu-'));
  const server = await restartableServer(folder);
  const [anna, boris] = [await newPhone('Anna', server), await newPhone('Boris', server)];
  await connectPhones(anna, boris);
  const { conversation } = await anna.dialog(boris);
  const id = await conversation.locations.startLocation(at(55), HOUR, '');
  const place = async () => (await boris.dialog(anna)).messages[0]?.location;
  const seen = async () => (await place())?.latitude;
  await vi.waitFor(async () => expect(await seen()).toBe(55));

  const { server: api } = conversation;
  const { send } = api!;
  api!.send = async (...envelope) => {
    await new Promise(resolve => setTimeout(resolve, 300));
    return send.apply(api!, envelope);
  };
  await anna.setBlocked(boris, true);
  await vi.waitFor(async () => expect(await place()).toHaveProperty('stoppedAt'));
  await anna.setBlocked(boris, false);
  const again = await anna.dialog(boris);
  expect(again.conversation).not.toBe(conversation);
  await again.conversation.locations.updateLocation(id, at(56));
  await again.conversation.sendText('Hello again');
  await vi.waitFor(async () => expect(await boris.texts(anna)).toContain('Hello again'));
  expect(await seen()).toBe(55);
  for (const phone of [anna, boris]) phone.kill();
  await server.close();
  await rm(folder, { recursive: true });
});
