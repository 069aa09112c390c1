/*
 * Keeps voice recordings of personal chats as one record per message, and makes prepared files
 * from them for playback. Saving, playing and sending each open a media session, check it again
 * after waiting, and close it in `finally` whatever happens. Playing tries the prepared file first
 * and falls back to the record, from which it makes that file; sending goes to the record alone.
 * Removal opens no session and clears the prepared file, the record and, for an own message, the
 * queued packet.
 */
import { decodeBase64, encodeMediaBase64 } from '@/core/crypto/codecs';
import type { Identity } from '@/core/crypto/identity';
import { chatHistoryKey } from '@/core/crypto/profile/stored-keys';
import { parseVoice, type VoiceMessage, type VoiceMetadata } from '@/core/formats/voice-message';
import { voiceBlobs } from './blob-store';
import { encodePlainMedia, readPlainMedia } from './media-records';
import { decryptLocalMedia, type LocalMediaSession, readLocalPreparedMedia } from './media-session';
import { assertSender, beginPersonalMedia, type MediaSender } from './personal-media-guards';
import { invalidatePreparedMedia, loadPreparedMedia, savePreparedMedia } from './prepared-media';
import { voiceFileName } from './prepared-media-identity';

/** Where the recording of a personal message is stored. */
export function voiceKey(identity: Pick<Identity, 'publicKey'>, peer: string, from: MediaSender, id: string): string {
  // The sender is part of the key, so 'me' and 'peer' recordings with the same message id are
  // separate entries.
  return `${identity.publicKey}:${peer}:${from}:${id}`;
}

/** Stores a recording that was made or has arrived. After a failure the caller removes what may be there of it. */
export async function saveVoice(
  identity: Identity,
  peer: string,
  from: MediaSender,
  id: string,
  voice: VoiceMessage,
): Promise<void> {
  const { session, context, checkPair } = await beginPersonalMedia(identity, peer, from, id);
  try {
    // Parsed before anything is written, so a malformed recording throws while the store is still
    // untouched.
    const record = encodePlainMedia(parseVoice(voice), session.identity.publicKey);
    session.check();
    checkPair();
    await voiceBlobs.set(voiceKey(session.identity, peer, from, id), record);
    // A throw from here on comes after the write, so a rejected save does not mean that nothing
    // was stored.
    session.check();
    await context.assertAvailable();
  } finally {
    session.close();
  }
}

/** A recording to be played. With its metadata the prepared file is used; without it one is made. */
export async function loadVoice(
  identity: Identity,
  peer: string,
  from: MediaSender,
  id: string,
  signal?: AbortSignal,
  metadata?: VoiceMetadata,
): Promise<VoiceMessage> {
  const { session, context } = await beginPersonalMedia(identity, peer, from, id, signal);
  try {
    await context.assertAvailable();
    // Without metadata no lookup is made and `prepared` is undefined, which leads to the record.
    const prepared = metadata && (await loadPreparedMedia(context, { id, from, voice: metadata }, session.signal));
    let voice: VoiceMessage;
    if (metadata && prepared) {
      const bytes = await readLocalPreparedMedia(prepared, session);
      // Only the audio comes from the file; the other fields are the caller's metadata, so the
      // joined result is parsed again.
      voice = parseVoice({ ...metadata, base64: encodeMediaBase64(bytes) });
    } else {
      // Reached also when metadata was given but no prepared file was found. The next load with
      // metadata can then use the file made here.
      voice = await readVoice(session, peer, from, id);
      await context.assertAvailable();
      const bytes = decodeBase64(voice.base64);
      await savePreparedMedia(context, { id, from, voice }, bytes, voiceFileName(voice.mime), session.signal);
    }
    session.check();
    await context.assertAvailable();
    return voice;
  } finally {
    session.close();
  }
}

/** A recording to be sent, as it is stored. */
export async function loadVoiceForSend(
  identity: Identity,
  peer: string,
  from: MediaSender,
  id: string,
  signal?: AbortSignal,
): Promise<VoiceMessage> {
  const { session, context } = await beginPersonalMedia(identity, peer, from, id, signal);
  try {
    await context.assertAvailable();
    const voice = await readVoice(session, peer, from, id);
    await context.assertAvailable();
    return voice;
  } finally {
    session.close();
  }
}

async function readVoice(
  session: LocalMediaSession,
  peer: string,
  from: MediaSender,
  id: string,
): Promise<VoiceMessage> {
  const text = await voiceBlobs.get(voiceKey(session.identity, peer, from, id));
  session.check();
  if (text === null) throw new Error('Аудио отсутствует на этом устройстве.');
  // A record in the plain form yields an object with `value`; for anything else the text is
  // decrypted through the session. Both results pass `parseVoice`.
  const plain = readPlainMedia(text, session.identity.publicKey);
  return parseVoice(plain ? plain.value : await decryptLocalMedia(text, session));
}

/** Deletes a recording and, for an own one, the packet that waits to be sent. */
export async function removeVoice(identity: Identity, peer: string, from: MediaSender, id: string): Promise<void> {
  assertSender(from);
  // A copy, so that a change to the caller's object during the waits below cannot make the later
  // keys differ from the first.
  const own = { ...identity };
  await invalidatePreparedMedia(own, `personal:${peer}`, { id, from });
  await voiceBlobs.remove(voiceKey(own, peer, from, id));
  if (from === 'me') await voiceBlobs.remove(`${chatHistoryKey(own.publicKey, peer)}:outbox:${id}`);
}
