import { type Identity, validatePublicKey } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { getIdentity, random } from '@/core/crypto/profile/native-profile';
import { SIGN_IN_FIRST } from '@/core/crypto/profile/session-records';
import { removeAttachment } from '@/core/storage/media/attachment-store';
import { mediaRemovedKey, mediaRemovedKeys } from '@/core/storage/media/personal-media-guards';
import { removeVoice } from '@/core/storage/media/voice-store';
import { listSocialLettersFor } from '@/model/letters/letter-store';
import { loadLocalChatMessages, personalHistoryKeys, removeLocalVideo } from '@/model/messages/local/chat-loaders';
import { type ChatMessage, historyKey } from '@/model/messages/message-records';
import { keyValueStore } from '@/platform/key-value-store';

type MessageRef = Pick<ChatMessage, 'id' | 'from'>;

export const FILE_GONE = 'Файл больше недоступен. Обновите список.';

const BATCH = 200;

/** A message with a file or recording of its own, which can go without it. */
export function isChatFile({ deleted, attachment, voice }: ChatMessage): boolean {
  return !deleted && !!(attachment || voice);
}

/** Those of the messages whose media was removed from this device, by `historyKey`. `owner` must be signed in. */
export async function removedPersonalMedia(
  peer: string,
  messages: readonly MessageRef[],
  owner?: string,
): Promise<ReadonlySet<string>> {
  validatePublicKey(peer);
  const identity = await identityOf(owner);
  const keys = new Map(
    messages.map(message => [mediaRemovedKey(identity.publicKey, peer, message), historyKey(message)]),
  );
  // Hardly any exist: asking for each would take as long as the chat.
  const marks = (await keyValueStore.getKeys(mediaRemovedKeys(identity.publicKey, peer))).filter(key => keys.has(key));
  const removed = new Set<string>();
  for (let at = 0; at < marks.length; at += BATCH) {
    for (const [key, mark] of await keyValueStore.multiGet(marks.slice(at, at + BATCH))) {
      if (mark !== null && decryptLocal(mark, identity) === true) removed.add(keys.get(key)!);
    }
  }
  return removed;
}

/** `assertCurrent` fails when nobody wants the removal any more. */
type RemovalOptions = { owner?: string | undefined; assertCurrent?: () => void };

/**
 * Removes the media of these messages from this device; their texts stay, and so does all that the contact has. Either
 * each of them can be removed, or nothing is. Gives their number.
 */
export async function removePersonalMedia(
  peer: string,
  messages: readonly MessageRef[],
  { owner, assertCurrent = () => {} }: RemovalOptions = {},
): Promise<number> {
  const wait = async <Result>(work: Promise<Result>) => {
    const result = await work;
    assertCurrent();
    return result;
  };
  assertCurrent();
  validatePublicKey(peer);
  const identity = await wait(identityOf(owner));
  const requested = new Set(messages.map(historyKey));
  const stored = await wait(loadLocalChatMessages(peer));
  const files = stored.filter(message => requested.has(historyKey(message)) && isChatFile(message));
  const letters = await wait(listSocialLettersFor(identity));
  if (files.length !== requested.size) throw new Error(FILE_GONE);
  const inLetters = new Set(letters.filter(letter => letter.peer === peer).map(historyKey));
  if (files.some(message => inLetters.has(historyKey(message)))) {
    throw new Error('Медиа этого конверта удаляются в разделе «Вместе».');
  }
  if (await wait(hasUnsent(identity, peer, files))) throw new Error('Дождитесь завершения отправки файла.');

  for (const message of files) {
    const { from, id } = message;
    // First the mark: what is half deleted is never read again.
    const mark = encryptLocal(true, identity, random);
    await wait(keyValueStore.setItem(mediaRemovedKey(identity.publicKey, peer, message), mark));
    await wait(removeAttachment(identity, peer, from, id));
    await wait(removeVoice(identity, peer, from, id));
    if (message.mediaV2) await wait(removeLocalVideo(message));
  }
  return files.length;
}

async function identityOf(owner: string | undefined): Promise<Identity> {
  const identity = await getIdentity();
  if (owner !== undefined && owner !== identity.publicKey) throw new Error(SIGN_IN_FIRST);
  return identity;
}

/** Whether one of the own messages still waits to be sent, or a video for the rest of it. */
async function hasUnsent({ publicKey }: Identity, peer: string, messages: readonly ChatMessage[]): Promise<boolean> {
  const chat = personalHistoryKeys(publicKey, peer)[2];
  const waiting = messages
    .filter(({ from }) => from === 'me')
    .flatMap(({ id, mediaV2 }) => [
      `${chat}:outbox:${id}`,
      // An app that was killed as a video had left may have kept its record.
      ...(mediaV2?.state === 'final' ? [] : [`${chat}:media-v2-outgoing:${id}`]),
    ]);
  return (await keyValueStore.multiGet(waiting)).some(([, packet]) => packet !== null);
}
