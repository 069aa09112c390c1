import { throwIfAborted } from '@/basics/abort';
import { giveWay } from '@/basics/pause';
import { decodeBase64 } from '@/core/crypto/codecs';
import { validatePublicKey } from '@/core/crypto/identity';
import { getIdentity, inspectNativeIdentity } from '@/core/crypto/profile/native-profile';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import type { VoiceMessage } from '@/core/formats/voice-message';
import type { MediaSource } from '@/core/storage/cache/media-resource-loading';
import { readLocalHistoryAsync } from '@/core/storage/history/history-envelope';
import { decryptArchiveHistory } from '@/core/storage/history/large-history-crypto';
import { assertPairWritable, loadPairState, pairEpoch } from '@/core/storage/history/pair-state';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import {
  assertAttachmentReady,
  attachmentFile,
  type LoadedAttachment,
  loadAttachment,
} from '@/core/storage/media/attachment-store';
import { mediaRemovedKey } from '@/core/storage/media/personal-media-guards';
import {
  guardPreparedMediaContext,
  MEDIA_REMOVED,
  type PreparedMediaContext,
} from '@/core/storage/media/prepared-media';
import { loadVoice } from '@/core/storage/media/voice-store';
import { keyValueStore } from '@/platform/key-value-store';
import { loadHistoryDeletions } from '../deletion-marks';
import { mergeHistories } from '../history-merge';
import { type ChatMessage, historyKey } from '../message-records';
import { deleteLocalMessages, visibleMessages } from '../tombstones';
import { readFileKeys, withFileKeys } from './file-keys';

/** What the device knows of finished streaming videos. */
export type StreamingVideos = {
  resource?(video: {
    transferId: string;
    direction: 'send' | 'receive';
    digest: string;
    bytes: number;
    signal?: AbortSignal;
  }): Promise<{ uri: string; bytes: number } | null | undefined>;
  /** Deletes all that the device has of a video. */
  removeTransfer?(transferId: string, direction: 'send' | 'receive'): Promise<void>;
};

export type LocalVideo = { uri: string; bytes: number; name: string; mime: string };

const KEPT_MS = 10_000;

const STOPPED = 'Операция отменена.';
const VIDEO_MISSING = 'Локальная копия потокового видео недоступна.';
const NO_FILE = 'В сообщении нет файла.';

let streamingVideos: () => StreamingVideos | undefined = () => undefined;

/** The app hands this in at its start. Without it no streaming video is found. */
export function provideStreamingVideos(provided: () => StreamingVideos | undefined): void {
  streamingVideos = provided;
}

/** The keys of a chat's three histories. The last one is where new messages go, and what its other records begin with. */
export function personalHistoryKeys(owner: string, peer: string): [offline: string, direct: string, relay: string] {
  const chat = `roda.history.v1:${owner}:${peer}`;
  return [`${chat}:p2p-offline`, `${chat}:p2p-vps`, `${chat}:vps-relay`];
}

/** What was said in a chat, read from the device. It fails when the profile or the contact changes meanwhile. */
export async function loadLocalChatMessages(peer: string, signal?: AbortSignal): Promise<ChatMessage[]> {
  validatePublicKey(peer);
  const changed = 'Профиль или контакт изменился. Откройте переписку снова.';
  const profile = leaseProfile(changed);
  const identity = await profile.identity();
  const owner = identity.publicKey;
  // Only what is in memory is compared later: a pairing that was merely read meanwhile is no change.
  await loadPairState(owner, peer);
  const epoch = pairEpoch(owner, peer);
  const check = () => {
    throwIfAborted(signal, STOPPED);
    profile.check();
    if (pairEpoch(owner, peer) !== epoch) throw new Error(changed);
  };

  const keys = personalHistoryKeys(owner, peer);
  const histories: unknown[] = [];
  for (const key of keys) {
    check();
    const text = await socialLetterStorage.get(key);
    check();
    histories.push(
      text === null ? [] : await readLocalHistoryAsync(key, text, identity, decryptArchiveHistory, signal),
    );
    check();
  }
  const latest = withFileKeys(histories[2] as unknown[], await readFileKeys(keys[2], identity));
  check();
  const messages = mergeHistories(histories.slice(0, 2), latest);
  const pause = async () => {
    await giveWay();
    check();
  };
  // Each deleted message has a mark for good: a chat that was cleared has as many as it ever had messages.
  const gone = messages.filter(({ deleted }) => deleted);
  const deletions = await loadHistoryDeletions(keyValueStore, keys[2], identity, pause, gone);
  check();
  return visibleMessages(deleteLocalMessages(messages, deletions));
}

type ReadChat = { stored: string; messages: Promise<readonly ChatMessage[]> };

let lastRead: ReadChat | undefined;

/** The messages for its media: each photo that is shown of a chat asks for them, and they are read once for all. */
async function messagesForMedia(owner: string, peer: string): Promise<readonly ChatMessage[]> {
  const stored = JSON.stringify(await keyValueStore.multiGet(personalHistoryKeys(owner, peer)));
  if (lastRead?.stored !== stored) {
    const read: ReadChat = { stored, messages: loadLocalChatMessages(peer) };
    const forget = () => {
      if (lastRead === read) lastRead = undefined;
    };
    read.messages.then(() => setTimeout(forget, KEPT_MS), forget);
    lastRead = read;
  }
  return lastRead.messages;
}

/** The context in which the media of a stored message is read while its chat isn't open. */
export async function localPreparedMediaContext(peer: string, message: ChatMessage): Promise<PreparedMediaContext> {
  validatePublicKey(peer);
  const identity = await inspectNativeIdentity();
  if (!identity) throw new Error('Войдите в аккаунт.');
  const owner = identity.publicKey;
  const epoch = (await loadPairState(owner, peer))?.epoch;
  const messages = await messagesForMedia(owner, peer);
  const stored = messages.find(({ id, from }) => id === message.id && from === message.from);
  if (!stored || preparedHeader(stored) !== preparedHeader(message)) {
    throw new Error('Медиа больше недоступно.');
  }
  const { id, from } = stored;
  const marks = [
    `${personalHistoryKeys(owner, peer)[2]}:deleted:${historyKey(stored)}`,
    mediaRemovedKey(owner, peer, stored),
  ];
  const checkPair = () => assertPairWritable(owner, peer, epoch);
  const context: PreparedMediaContext = {
    identity,
    scope: `personal:${peer}`,
    async assertAvailable() {
      checkPair();
      await assertAttachmentReady(identity, peer, from, id);
      checkPair();
      const found = await keyValueStore.multiGet(marks);
      if (found.some(([, mark]) => mark !== null)) throw new Error(MEDIA_REMOVED);
      checkPair();
    },
  };
  return guardPreparedMediaContext(context, message);
}

/** Messages with the same header have the same media. */
export function preparedHeader({ attachment, voice }: ChatMessage): string {
  return JSON.stringify([
    attachment
      ? [
          attachment.name,
          attachment.mime,
          attachment.kind,
          attachment.bytes,
          attachment.parts,
          attachment.digest,
          attachment.roundVideo,
          attachment.caption,
        ]
      : null,
    voice ? [voice.mime, voice.duration, voice.bytes] : null,
  ]);
}

/** The file of a streaming video that is finished on both ends. */
export async function loadLocalChatMediaV2(
  peer: string,
  message: ChatMessage,
  signal?: AbortSignal,
): Promise<LocalVideo> {
  validatePublicKey(peer);
  const checkSignal = () => throwIfAborted(signal, STOPPED);
  checkSignal();
  const profile = leaseProfile('Профиль изменился. Откройте файл заново.');
  await profile.identity();
  const messages = await loadLocalChatMessages(peer, signal);
  checkSignal();
  const stored = messages.find(each => historyKey(each) === historyKey(message));
  const [video, shown] = [stored?.mediaV2, message.mediaV2];
  if (
    !stored?.attachment ||
    video?.state !== 'final' ||
    shown?.state !== 'final' ||
    video.digest !== shown.digest ||
    video.actualBytes !== shown.actualBytes ||
    preparedHeader(stored) !== preparedHeader(message)
  ) {
    throw new Error(VIDEO_MISSING);
  }
  const context = await localPreparedMediaContext(peer, stored);
  const assertCurrent = async () => {
    checkSignal();
    profile.check();
    await context.assertAvailable();
    checkSignal();
  };

  await assertCurrent();
  const { from, id, attachment } = stored;
  // A restored backup has brought it in parts.
  let file = await attachmentFile(await profile.identity(), peer, from, id, attachment, signal);
  if (!file) {
    const videos = streamingVideos();
    if (!videos?.resource) throw new Error(VIDEO_MISSING);
    const direction = from === 'me' ? 'send' : 'receive';
    const { digest, actualBytes: bytes } = video;
    file = (await videos.resource({ transferId: id, direction, digest, bytes, signal })) ?? undefined;
  }
  await assertCurrent();
  if (!file?.uri || file.bytes !== video.actualBytes) {
    throw new Error('Локальная копия потокового видео повреждена.');
  }
  return { uri: file.uri, bytes: file.bytes, name: attachment.name, mime: attachment.mime };
}

/** Deletes a streamed video from this device. */
export async function removeLocalVideo({ id, from }: Pick<ChatMessage, 'id' | 'from'>): Promise<void> {
  await streamingVideos()?.removeTransfer?.(id, from === 'me' ? 'send' : 'receive');
}

export async function loadLocalChatAttachment(
  peer: string,
  message: ChatMessage,
  signal?: AbortSignal,
): Promise<LoadedAttachment> {
  validatePublicKey(peer);
  const { from, id, attachment } = message;
  if (!attachment) throw new Error(NO_FILE);
  return loadAttachment(await getIdentity(), peer, from, id, attachment, signal);
}

export async function loadLocalChatVoice(
  peer: string,
  message: ChatMessage,
  signal?: AbortSignal,
): Promise<VoiceMessage> {
  validatePublicKey(peer);
  return loadVoice(await getIdentity(), peer, message.from, message.id, signal, message.voice);
}

/** The file or the recording of a message. */
export async function loadLocalChatFile(
  peer: string,
  message: ChatMessage,
): Promise<{ mime: string; bytes: Uint8Array }> {
  validatePublicKey(peer);
  if (message.attachment) {
    const { meta, bytes } = await loadLocalChatAttachment(peer, message);
    return { mime: meta.mime, bytes };
  }
  if (!message.voice) throw new Error(NO_FILE);
  const { mime, base64 } = await loadLocalChatVoice(peer, message);
  return { mime, bytes: decodeBase64(base64) };
}

/** A chat that isn't open, as a supplier of its media. */
export function localChatMedia(peer: string): MediaSource {
  return {
    preparedMediaContext: (message: ChatMessage) => localPreparedMediaContext(peer, message),
    mediaV2Resource: (message: ChatMessage, signal?: AbortSignal) => loadLocalChatMediaV2(peer, message, signal),
    attachmentData: (message: ChatMessage, signal?: AbortSignal) => loadLocalChatAttachment(peer, message, signal),
    voiceData: (message: ChatMessage, signal?: AbortSignal) => loadLocalChatVoice(peer, message, signal),
  };
}
