import { abortError } from '@/basics/abort';
import { isIntegerWithin } from '@/basics/record-checks';
import { type Identity, sameKeys } from '@/core/crypto/identity';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { ORDINARY_VIDEO_MAX_BYTES } from '@/core/formats/attachment-limits';
import { files } from '@/platform/files';
import { decryptLocalAsync, encryptLocalAsync } from './native-sealing';

/**
 * One operation on a profile's local media, bound to the identity it began with. `check` comes after every wait: it fails
 * for good once the profile changed, even when it was changed back. Close the session in every outcome.
 */
export type LocalMediaSession = {
  readonly identity: Identity;
  /** Fires when the profile changes, when the caller cancels, and when the session closes. */
  readonly signal: AbortSignal;
  check(): void;
  close(): void;
};

const PROFILE_CHANGED = 'Профиль изменился. Откройте файл заново.';
const STOPPED = 'Загрузка отменена.';

export async function beginLocalMedia(identity: Identity, signal?: AbortSignal): Promise<LocalMediaSession> {
  const own = { publicKey: identity.publicKey, secretKey: identity.secretKey, historyKey: identity.historyKey };
  const control = new AbortController();
  let changed = false;
  const stop = () => control.abort();
  const unwatch = nativeProfile.watch(() => {
    changed = true;
    stop();
  });
  signal?.addEventListener('abort', stop, { once: true });

  const session: LocalMediaSession = {
    identity: own,
    signal: control.signal,
    check() {
      if (changed || !sameKeys(identity, own)) throw new Error(PROFILE_CHANGED);
      if (signal?.aborted || control.signal.aborted) throw abortError(STOPPED);
      nativeProfile.requireOpen();
    },
    close() {
      unwatch();
      signal?.removeEventListener('abort', stop);
      stop();
    },
  };
  try {
    session.check();
    const current = await nativeProfile.inspectIdentity();
    session.check();
    if (!current || !sameKeys(current, own)) throw new Error(PROFILE_CHANGED);
    return session;
  } catch (error) {
    session.close();
    throw error;
  }
}

export async function decryptLocalMedia(text: string, session: LocalMediaSession): Promise<unknown> {
  session.check();
  const value = await decryptLocalAsync(text, session.identity, session.signal);
  session.check();
  return value;
}

export async function encryptLocalMedia(value: unknown, session: LocalMediaSession): Promise<string> {
  session.check();
  const text = await encryptLocalAsync(value, session.identity, null, session.signal);
  session.check();
  return text;
}

/** The bytes of a prepared file, if it still is the file that was prepared. */
export async function readLocalPreparedMedia(
  prepared: { uri: string; bytes: number },
  session: LocalMediaSession,
): Promise<Uint8Array<ArrayBuffer>> {
  session.check();
  if (!isIntegerWithin(prepared.bytes, 0, ORDINARY_VIDEO_MAX_BYTES)) throw new Error('Неверный размер файла.');
  const entry = await files.info(prepared.uri);
  session.check();
  if (entry?.kind !== 'file' || entry.size !== prepared.bytes) {
    throw new Error('Файл отсутствует на этом устройстве.');
  }
  const content = await files.read(prepared.uri);
  session.check();
  if (content.length !== prepared.bytes) throw new Error('Размер файла не совпадает.');
  return content;
}
