import type { Identity } from '@/core/crypto/identity';
import { chatHistoryKey } from '@/core/crypto/profile/stored-keys';
import { assertPairWritable, pairEpoch } from '@/core/storage/history/pair-state';
import { keyValueStore } from '@/platform/key-value-store';
import { beginLocalMedia, type LocalMediaSession } from './media-session';
import { guardPreparedMediaContext, type PreparedMediaContext } from './prepared-media';
import type { MediaMessageRef } from './prepared-media-identity';

export type MediaSender = MediaMessageRef['from'];

/** Fails for what is neither an own nor a received message: the sender stands in every key. */
export function assertSender(from: MediaSender): void {
  if (from !== 'me' && from !== 'peer') throw new Error('Неверный отправитель.');
}

/** Holds a value while the media of a message is removed from this device, though the message itself may stay. */
export function mediaRemovedKey(owner: string, peer: string, { from, id }: MediaMessageRef): string {
  return `${mediaRemovedKeys(owner, peer)}${from}:${id}`;
}

/** Whether the user has removed the media of a message from this device. */
export async function isMediaRemoved(owner: string, peer: string, message: MediaMessageRef): Promise<boolean> {
  return (await keyValueStore.getItem(mediaRemovedKey(owner, peer, message))) !== null;
}

/** How all of these keys of one chat begin. */
export const mediaRemovedKeys = (owner: string, peer: string) => `roda.media-removed.v1:${owner}:${peer}:`;

/** One operation on the media of a personal message. Its session is closed in every outcome. */
export type PersonalMediaWork = {
  session: LocalMediaSession;
  context: PreparedMediaContext;
  /** To be called before and after each write. */
  checkPair(): void;
};

/** Fails for a contact who was removed, and for any profile but the current one. */
export async function beginPersonalMedia(
  identity: Identity,
  peer: string,
  from: MediaSender,
  id: string,
  signal?: AbortSignal,
): Promise<PersonalMediaWork> {
  assertSender(from);
  let session: LocalMediaSession | undefined;
  const checkPair = personalMediaWriteGuard(identity, peer);
  const context = personalPreparedMediaContext(identity, peer, from, id, () => session?.check());
  session = await beginLocalMedia(identity, signal);
  return { session, context, checkPair };
}

/** Fails at once, and at each later call, when the contact was removed or is paired anew. */
export function personalMediaWriteGuard(identity: Identity, peer: string): () => void {
  const owner = identity.publicKey;
  const epoch = pairEpoch(owner, peer);
  const check = () => assertPairWritable(owner, peer, epoch);
  check();
  return check;
}

/** The context in which the media of a personal message is read. `checkLive` fails when the caller's own work has ended. */
export function personalPreparedMediaContext(
  identity: Identity,
  peer: string,
  from: MediaSender,
  id: string,
  checkLive: () => void,
): PreparedMediaContext {
  const own = { ...identity };
  const checkPair = personalMediaWriteGuard(own, peer);
  const history = chatHistoryKey(own.publicKey, peer);
  const marks = [mediaRemovedKey(own.publicKey, peer, { from, id }), `${history}:deleted:${from}:${id}`];
  if (from === 'me') marks.push(`${history}:delete-all:me:${id}`);
  const context: PreparedMediaContext = {
    identity: own,
    scope: `personal:${peer}`,
    async assertAvailable() {
      checkLive();
      checkPair();
      const found = await keyValueStore.multiGet(marks);
      if (found.some(([, mark]) => mark !== null)) {
        throw new Error('Файл удалён на этом устройстве. Попросите собеседника отправить его ещё раз.');
      }
      checkLive();
      checkPair();
    },
  };
  return guardPreparedMediaContext(context, { id, from });
}
