/*
 * Runs two phones against a real development server and follows one share session from refusal to
 * use to its end. The session must not begin until both sides are set up, must deliver while the
 * audience stands, and must deliver nothing once that audience has changed.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { emptyDeviceBeforeEach } from '@/core/storage/media/media-device.fixture';
import { secureConversationId } from '@/secure/protocol/trust/chat-context';
import { type RunningServer, startServer } from '../../../../server/start';
import { randomHex, registeredPerson } from '../../../../server/testing/test-person';
import { AutomaticPhone, befriend } from '../automatic/automatic-phone.fixture';
import { shareSecureStatus } from './host';
import { createShareHost } from './host.fixture';
import type { SecureShareTarget } from './job';
import { createSecureShareMediaV2Session } from './video-session';

emptyDeviceBeforeEach();

let server: RunningServer;
beforeAll(async () => {
  server = await startServer({ development: true, hasSecureRelay: true, log: () => {} });
});
afterAll(() => server.close());

test('a video that is shared while it is encoded goes to those whom the user chose, or to nobody', async () => {
  const phones = await Promise.all(
    ['Anna', 'Boris'].map(async name => new AutomaticPhone(await registeredPerson(name, server))),
  );
  const [anna, boris] = phones as [AutomaticPhone, AutomaticPhone];
  const chat = await befriend(anna, boris);
  const target = { kind: 'peer', id: boris.account, epoch: anna.contacts[0]!.pairEpoch! } as const;
  const host = createShareHost(anna.account, anna.bridge, anna.client, new Uint8Array());
  // Each call reads a fresh status, so the same helper shows the refusals first and the success
  // later.
  const begin = async (target: SecureShareTarget) =>
    createSecureShareMediaV2Session(host, target, await shareSecureStatus(host, anna.account, target));

  // A single run on Anna's side does not finish the setup, so the session is still refused.
  await anna.chats.run();
  await expect(begin(target)).rejects.toThrow('still being prepared');
  // The phones take turns because each side's next step may depend on what the other has sent.
  for (let round = 0; round < 4; round++) for (const phone of phones) await phone.chats.run(await phone.intent(chat));
  // The peer chat is ready by now, but a session takes no group target.
  await expect(begin({ kind: 'group', id: randomHex(32), revision: 1, members: [] })).rejects.toThrow(
    'still being prepared',
  );

  const room = secureConversationId(chat);
  const session = await begin(target);
  expect(await session.localDevice()).toBe((await anna.member()).device);
  await session.publish(randomHex(32), { text: 'It begins' });
  await boris.synchronize();
  expect(boris.textsIn(room)).toEqual(['It begins']);

  // The signal is already aborted, so this fails in the first check and the request is not made.
  await expect(session.request('stop', undefined, AbortSignal.abort())).rejects.toThrow('Отправка отменена.');
  // Boris's update moves the room on from the checkpoint that the session holds, so the next
  // publish fails before it sends.
  await boris.coordinator.update(room);
  await expect(session.publish(randomHex(32), { text: 'Too late' })).rejects.toThrow('Sharing audience changed');
  session.close();
  // Boris looks once more, to show that the refused text did not reach him.
  await boris.synchronize();
  expect(boris.textsIn(room)).toEqual(['It begins']);
});
