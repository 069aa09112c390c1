import { afterEach, beforeEach, vi } from 'vitest';
import { resetDevice, somebody } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { ServerClient } from '../api/client/server-client';
import { type FaultyServer, replies, startFaultyServer } from './faulty-server';

export type SignedInClient = {
  client: ServerClient;
  server: FaultyServer;
  /** The profile's own key. */
  owner: string;
  /** The JSON of a request, counted from the last one. */
  sent(index?: number): unknown;
};

/** Leaves nothing of whoever was signed in before. Gives the new profile's key. */
export async function signInSomebodyNew(): Promise<string> {
  resetDevice();
  await nativeProfile.initialize();
  const { identity, login, url, values } = somebody('anna');
  await nativeProfile.commit(identity, login, url, values);
  return identity.publicKey;
}

/** Gives each test of the file a new profile, and its client at a server that answers `{ok: true}` until told otherwise. */
export function signedInClient(): SignedInClient {
  const given = {
    sent: (index = -1) => JSON.parse(String(given.server.requests.at(index)!.body)),
  } as SignedInClient;
  beforeEach(async () => {
    given.owner = await signInSomebodyNew();
    given.server = await startFaultyServer(replies({ ok: true }));
    given.client = new ServerClient(given.server.url, 'c'.repeat(64), 'vps-relay', 'e'.repeat(32));
    given.client.bindOutboundOwner(given.owner);
  });
  afterEach(async () => {
    vi.unstubAllGlobals();
    given.client.close();
    await given.server.close();
  });
  return given;
}
