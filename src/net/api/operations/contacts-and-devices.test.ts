/*
 * Checks that syncContactRemovals stops when another profile signs in during its request, before
 * the reply changes any pairing.
 */
import { expect, test } from 'vitest';
import { pairState, setPairState } from '@/core/storage/history/pair-state';
import { replies } from '@/net/test-server/faulty-server';
import { signedInClient, signInSomebodyNew } from '@/net/test-server/signed-in-client';

const given = signedInClient();

test('a list of ended pairings touches nobody who signed in while it was read', async () => {
  const peer = 'a'.repeat(64);
  const epoch = '1'.repeat(32);
  // Names the same peer and epoch as the newcomer's pairing, with a higher revision, so nothing
  // but the owner check keeps it from being applied there.
  const list = replies({ items: [{ peer, epoch, active: false, revision: 2 }] });
  let newcomer = '';
  given.server.answer(async (response, request) => {
    // The sign-in happens inside the answer, after the request has left and before its reply
    // arrives.
    newcomer = await signInSomebodyNew();
    await setPairState(newcomer, peer, { epoch, active: true, cleaned: true, revision: 1 });
    list(response, request);
  });
  await expect(given.client.syncContactRemovals()).rejects.toThrow('Профиль изменился');
  expect(pairState(newcomer, peer)).toMatchObject({ active: true });
});
