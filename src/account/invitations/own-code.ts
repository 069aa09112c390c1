import { isHex } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { random } from '@/core/crypto/profile/native-profile';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import type { ServerClient } from '@/net/api/client/server-client';
import { keyValueStore } from '@/platform/key-value-store';
import { type ContactCodeItem, readContactCode } from './contact-code';

/** The id under which the profile asks for its code, the same until `reset`: asked again, the server gives the same code. */
export async function invitationRequest(reset = false): Promise<string> {
  const profile = leaseProfile();
  const identity = await profile.identity();
  const key = `roda.contact-code.v1:${identity.publicKey}`;
  if (reset) {
    await keyValueStore.removeItem(key);
    return '';
  }
  const stored = await profile.wait(keyValueStore.getItem(key));
  const known = stored === null ? undefined : decryptLocal(stored, identity);
  if (isHex(known, 32)) return known;
  const id = hex(random(16));
  await keyValueStore.setItem(key, encryptLocal(id, identity, random));
  return id;
}

/** The profile's code that nobody has entered yet. Peers see `name`. */
export async function issueContactCode(client: ServerClient, name: string): Promise<ContactCodeItem> {
  const ask = async () => readContactCode(await client.createContactCode(await invitationRequest(), name));
  const code = await ask();
  if (code.state === 'ready') return code;
  // Somebody has entered the code of this id, or its time is over.
  await invitationRequest(true);
  return ask();
}
