import { isRecord, type UnknownRecord } from '@/basics/record-checks';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { random } from '@/core/crypto/profile/native-profile';
import { callsKey } from '@/core/crypto/profile/stored-keys';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { attachmentBlobs, voiceBlobs } from '@/core/storage/media/blob-store';
import { invalidatePreparedMediaScope } from '@/core/storage/media/prepared-media';
import { removeMarkedVideos } from '@/core/storage/media/streamed-video-marks';
import { keyValueStore } from '@/platform/key-value-store';
import { removePeerLetters } from '../letters/letter-store';
import { forgetSharedHere } from '../messages/shared-here';
import { removeComposerDraft } from '../messages/unsent/drafts';
import { changeContacts } from './contact-list';
import { forgetSentCover } from './own-profile/cover';

/** Members of the messenger's record that keep something by the key of a contact. */
const MAPS_BY_PEER = ['reads', 'dismissedCallFailures', 'homePeerSeenAt', 'homeVoiceSeenAt', 'homeMessageAlerts'];

/**
 * Deletes all that the device holds of a contact. The entry in the contact list goes last: while it is there, an
 * interrupted purge is known to be unfinished. `isDue` is asked before every removal, and ends the purge once it is false.
 * An entry of the pairing `renewed` stays: another phone of the same person has met the contact anew.
 */
export async function purgePeer(
  identity: Identity,
  peer: string,
  isDue: () => boolean = () => true,
  renewed?: string,
): Promise<void> {
  const owner = identity.publicKey;
  const chat = `personal:${peer}` as const;
  const steps = [
    () => invalidatePreparedMediaScope(identity, chat, isDue),
    // It waits for the chat's writes that are under way, so it comes before the history: none of them brings that back.
    () => removeComposerDraft(owner, chat, isDue),
    () => removePeerLetters(identity, peer, isDue),
    () => forgetSharedHere(owner, [peer]),
    () => removeHistory(owner, peer, isDue),
    () => removeBlobs(owner, peer, isDue),
    () => forgetSentCover(identity, peer, isDue),
    () => removeFromMessengerRecord(identity, peer, isDue),
    () =>
      changeContacts(identity, contacts => {
        const others = contacts.filter(
          ({ publicKey, pairEpoch }) => publicKey !== peer || (renewed !== undefined && pairEpoch === renewed),
        );
        return isDue() && others.length < contacts.length ? others : contacts;
      }),
  ];
  for (const step of steps) {
    if (!isDue()) return;
    await step();
  }
}

async function removeHistory(owner: string, peer: string, isDue: () => boolean): Promise<void> {
  const history = `roda.history.v1:${owner}:${peer}:`;
  const beside = [`roda.chat-cleared.v1:${owner}:${peer}`, `roda.chat-wallpaper.v1:${owner}:peer:${peer}`];
  const keys = (await keyValueStore.getAllKeys()).filter(key => key.startsWith(history) || beside.includes(key));
  // Sorted, a history goes before its pages: what an interruption leaves is an empty chat, not a damaged one.
  await removeEach(keys.sort(), key => keyValueStore.removeItem(key), isDue);
}

async function removeBlobs(owner: string, peer: string, isDue: () => boolean): Promise<void> {
  for (const prefix of [`${owner}:${peer}:`, `roda.history.v1:${owner}:${peer}:`]) {
    await removeEach(await voiceBlobs.keys(prefix), key => voiceBlobs.remove(key), isDue);
  }
  const removeFile = async (key: string) => {
    await removeMarkedVideos([key]);
    await attachmentBlobs.remove(key);
  };
  await removeEach(await attachmentBlobs.keys(`file:${owner}:${peer}:`), removeFile, isDue);
}

async function removeEach(
  keys: readonly string[],
  remove: (key: string) => Promise<void>,
  isDue: () => boolean,
): Promise<void> {
  for (const key of keys) {
    if (!isDue()) return;
    await remove(key);
  }
}

function removeFromMessengerRecord(identity: Identity, peer: string, isDue: () => boolean): Promise<void> {
  return socialLetterStorage.change(callsKey(identity.publicKey), stored => {
    if (stored === null || !isDue()) return stored;
    const record = decryptLocal(stored, identity);
    return isRecord(record) ? encryptLocal(withoutPeer(record, peer), identity, random) : stored;
  });
}

function withoutPeer(record: UnknownRecord, peer: string): UnknownRecord {
  const rest: Record<string, unknown> = { ...record };
  if (Array.isArray(record.logs)) rest.logs = record.logs.filter(call => !isRecord(call) || call.peer !== peer);
  for (const member of MAPS_BY_PEER) {
    const map = record[member];
    if (isRecord(map)) rest[member] = Object.fromEntries(Object.entries(map).filter(([key]) => key !== peer));
  }
  return rest;
}
