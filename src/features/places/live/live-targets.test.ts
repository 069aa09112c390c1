/*
 * Checks which live locations createAndroidLiveLocationIndex finds after an app start, using a
 * fixture server and a fixture device whose storage can be copied and put back. One location is
 * begun, then followed is asked again under changed storage and after forgetSharedHere.
 */
import { beforeEach, expect, test } from 'vitest';
import { newServer, type Server, startChat } from '@/chat/personal/changes/peer-server.fixture';
import { copyOfDevice, resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { forgetSharedHere } from '@/model/messages/shared-here';
import { createAndroidLiveLocationIndex } from './live-targets';

const HOUR = 3_600_000;

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

/** What an app that starts on this device follows. */
async function followed(server: Server): Promise<string[]> {
  const { chat, shown } = await startChat(server);
  const dialog = { initialized: true, messages: shown.messages, conversation: chat };
  // Nobody is in blocked, so an empty result can't come from the index skipping a blocked peer: it
  // has to come from isSharedHere.
  const hub = { dialogs: new Map([[server.friend.key, dialog]]), blocked: new Set<string>() };
  expect(shown.messages).toHaveLength(1);
  const targets = createAndroidLiveLocationIndex()(hub as never);
  chat.close();
  return targets.map(({ key }) => key);
}

test('only the device on which somebody began to share tells where it is, until they block who follows them', async () => {
  const server = newServer();
  const { chat, identity } = await startChat(server);
  const here = { latitude: 55, longitude: 37, accuracy: 10, updatedAt: Date.now() };
  const id = await chat.locations.startLocation(here, HOUR, '');
  chat.close();
  expect(await followed(server)).toEqual([`${server.friend.key}:${id}`]);

  const device = copyOfDevice();
  // Just the entries under this prefix are kept. The message is still there, as followed expects,
  // but the device no longer counts as the one that shares.
  const backedUp = [...device.disk].filter(([key]) => key.startsWith('roda.'));
  resetDevice({ ...device, disk: new Map(backedUp) });
  expect(await followed(server)).toEqual([]);

  // With the whole copy back the target returns, so it was the left out entries that mattered.
  resetDevice(device);
  expect(await followed(server)).toHaveLength(1);
  await forgetSharedHere(identity.publicKey, [server.friend.key]);
  expect(await followed(server)).toEqual([]);
});
