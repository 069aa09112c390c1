import { hasRecording } from '@/chat/personal/transport/packet-kinds';
import type { Identity } from '@/core/crypto/identity';
import { accountKey, SETTINGS_KEY, serverAccessKey } from '@/core/crypto/profile/stored-keys';
import { voiceBlobs } from '@/core/storage/media/blob-store';
import { OUTGOING_KEY } from '@/core/storage/media/media-records';
import { keyValueStore } from '@/platform/key-value-store';
import { inspectOutgoingEnvelope } from '../profile-copy/outgoing-envelope';
import { profileCopyAllowsKey, profileCopyPrefix } from '../profile-copy/profile-copy';
import { withoutSpareMarks } from './spare-marks';
import { storedValue } from './stored-value';

/**
 * A profile's copy, and the keys of the records that found no room in it. In a copy of this length the signs of any
 * language fit into one record of an archive.
 */
export type ExportedProfile = { readonly text: string; readonly others: readonly string[] };

const COPY_ROOM = 2_500_000;

/** A restore looks for these in the copy itself. */
const firstKeys = ({ publicKey }: Identity) => [SETTINGS_KEY, serverAccessKey(publicKey), accountKey(publicKey)];

/** `voices`: what waits to be sent with a recording travels among the recordings. */
export async function exportProfile(identity: Identity, voices: readonly string[]): Promise<ExportedProfile> {
  const first = firstKeys(identity);
  const apart = new Set([...first, ...voices]);
  const travelling = (await keyValueStore.getAllKeys()).filter(
    key => !apart.has(key) && profileCopyAllowsKey(key, identity.publicKey),
  );
  const stored = await withoutSpareMarks(travelling, identity);
  const { publicKey, secretKey, historyKey } = identity;
  const head = JSON.stringify({ v: 1, identity: { publicKey, secretKey, historyKey } }).slice(0, -1);
  const entries: string[] = [];
  const others: string[] = [];
  let room = COPY_ROOM;
  for (const key of [...first, ...stored.sort()]) {
    if (room <= 0) {
      others.push(key);
      continue;
    }
    const value = await storedValue(key, identity);
    if (value === null) continue;
    const entry = JSON.stringify([key, value]);
    if (entry.length > room) others.push(key);
    else {
      entries.push(entry);
      room -= entry.length;
    }
  }
  return { text: `${profileCopyPrefix}${head},"values":[${entries.join(',')}]}`, others };
}

/** The keys of all recordings of a profile, those among them that wait to be sent. */
export async function nativeVoiceArchiveKeys(identity: Identity): Promise<string[]> {
  const { publicKey } = identity;
  const waiting = `roda.history.v1:${publicKey}:`;
  const keys = await voiceBlobs.keys(`${publicKey}:`);
  for (const key of await voiceBlobs.keys(waiting)) {
    const [, owner, peer, id] = OUTGOING_KEY.exec(key) ?? [];
    if (owner !== publicKey) continue;
    const text = (await keyValueStore.getItem(key)) ?? (await voiceBlobs.get(key));
    // It has left meanwhile.
    if (text === null) continue;
    if (hasRecording(inspectOutgoingEnvelope(text, identity, peer!, id!))) keys.push(key);
  }
  return [...new Set(keys)].sort();
}
