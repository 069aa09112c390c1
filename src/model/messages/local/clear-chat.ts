import { sharedTime } from '@/basics/shared-time';
import { type Identity, validatePublicKey } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { getIdentity, random } from '@/core/crypto/profile/native-profile';
import { readLocalHistory, writeLocalHistory } from '@/core/storage/history/history-envelope';
import { removeUnlistedPages } from '@/core/storage/history/history-pages';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { removeAttachment } from '@/core/storage/media/attachment-store';
import { attachmentBlobs, voiceBlobs } from '@/core/storage/media/blob-store';
import { removeVoice } from '@/core/storage/media/voice-store';
import { keyValueStore } from '@/platform/key-value-store';
import { listSocialLettersFor } from '../../letters/letter-store';
import { saveHistoryDeletions } from '../deletion-marks';
import { mergeHistories } from '../history-merge';
import { type ChatMessage, historyKey } from '../message-records';
import { deleteLocalMessages } from '../tombstones';
import { unfinishedFileWithdrawals } from '../withdrawals';
import { personalHistoryKeys } from './chat-loaders';
import { removeFileKeys } from './file-keys';

function clearTimeKey(owner: string, peer: string): string {
  return `roda.chat-cleared.v1:${owner}:${peer}`;
}

/**
 * Deletes every message of a chat on this device, for good, with all media but that of envelopes and covers. Gives the time of the
 * clear. After an interruption each message is there or gone as a whole; to clear again finishes the work.
 */
export async function clearLocalChat(peer: string, identity?: Identity): Promise<number> {
  validatePublicKey(peer);
  const own = { ...(identity ?? (await getIdentity())) };
  const owner = own.publicKey;
  const clearedAt = sharedTime();
  const keys = personalHistoryKeys(owner, peer);
  const histories = await Promise.all(
    keys.map(async key => {
      const text = await socialLetterStorage.get(key);
      return text === null ? [] : readLocalHistory(key, text, own);
    }),
  );
  // The covers of the two travel as messages. They belong to the profiles, and nobody would send them again.
  const messages = mergeHistories(histories.slice(0, 2), histories[2]).filter(({ profileCover }) => !profileCover);
  // An envelope that came with a message shares its media.
  const letters = (await listSocialLettersFor(own)).filter(letter => letter.peer === peer);

  const withdrawals = unfinishedFileWithdrawals(messages);
  await saveHistoryDeletions(keyValueStore, keys[2], own, messages, random, withdrawals);
  // Before the tombstones: they no longer tell what there was to delete.
  const inLetters = new Set(letters.map(historyKey));
  await removeContent(
    own,
    peer,
    messages.filter(message => !inLetters.has(historyKey(message))),
  );
  for (const key of keys) {
    await socialLetterStorage.change(key, text => {
      if (text === null) return null;
      const present = mergeHistories([], readLocalHistory(key, text, own));
      return writeLocalHistory(key, deleteLocalMessages(present, messages), own, random);
    });
  }
  // When an earlier clear was cut short, there was nothing more to write, and its old pages are still there.
  await socialLetterStorage.inTurn(keys[2], async () => {
    await removeUnlistedPages(keys[2]);
    await removeFileKeys(keys[2], messages);
  });
  await keyValueStore.setItem(clearTimeKey(owner, peer), encryptLocal(clearedAt, own, random));
  return clearedAt;
}

/** Deletes the media of these messages, and what waits to be sent of them. */
async function removeContent(identity: Identity, peer: string, messages: readonly ChatMessage[]): Promise<void> {
  const owner = identity.publicKey;
  const history = personalHistoryKeys(owner, peer)[2];
  const outbox = `${history}:outbox:`;
  const waiting = messages.flatMap(({ id, from, reactions }) => [
    ...(from === 'me' ? [outbox + id] : []),
    ...(reactions?.me?.id ? [outbox + reactions.me.id] : []),
  ]);
  await keyValueStore.multiRemove(waiting);
  // A streamed video that is on its way may be writing its record just now.
  await socialLetterStorage.inTurn(history, async () =>
    keyValueStore.multiRemove(await keyValueStore.getKeys(`${history}:media-v2-`)),
  );
  const isWaiting = new Set(waiting);
  for (const key of await voiceBlobs.keys(outbox)) if (isWaiting.has(key)) await voiceBlobs.remove(key);

  // A message that was deleted before may have left its media when that was interrupted.
  const files = `file:${owner}:${peer}:`;
  const withFile = new Set(
    (await attachmentBlobs.keys(files)).map(key => key.slice(files.length).split(':', 2).join(':')),
  );
  const voices = `${owner}:${peer}:`;
  const withVoice = new Set((await voiceBlobs.keys(voices)).map(key => key.slice(voices.length)));
  for (const message of messages) {
    const { from, id, attachment, voice } = message;
    if (attachment || withFile.has(historyKey(message))) await removeAttachment(identity, peer, from, id);
    if (voice || withVoice.has(historyKey(message))) await removeVoice(identity, peer, from, id);
  }
}

/** When the chat was last cleared, or 0. */
export async function chatClearedAt(peer: string): Promise<number> {
  validatePublicKey(peer);
  const identity = await getIdentity();
  const stored = await keyValueStore.getItem(clearTimeKey(identity.publicKey, peer));
  const time = stored === null ? 0 : decryptLocal(stored, identity);
  return typeof time === 'number' && Number.isFinite(time) ? time : 0;
}
