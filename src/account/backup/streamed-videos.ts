import { encodeBase64 } from '@/basics/base64';
import type { Identity } from '@/core/crypto/identity';
import { FILE_PART_BYTES, partCount } from '@/core/formats/attachment-limits';
import { encryptLocalAsync } from '@/core/storage/media/native-sealing';
import { findMessage } from '@/model/messages/history-merge';
import { loadLocalChatMediaV2, loadLocalChatMessages } from '@/model/messages/local/chat-loaders';
import type { ChatMessage, HistoryRef } from '@/model/messages/message-records';
import { files } from '@/platform/files';
import type { BackupRecord } from './archive-format';
import { isOnDevice } from './message-media';

const MARK = /^(file:[0-9a-f]{64}:([0-9a-f]{64}):(me|peer):([0-9a-f]{32}):)streamed-video$/;

type Mark = [mark: string, prefix: string, peer: string, from: HistoryRef['from'], id: string];

export const isVideoMark = (key: string) => MARK.test(key);

/** `prefix` is what the keys of its parts begin with. */
type StreamedVideo = {
  readonly prefix: string;
  readonly peer: string;
  readonly message: ChatMessage;
  readonly bytes: number;
};
export type FoundVideo = StreamedVideo & { readonly uri: string };

/** The streamed videos that the device has whole. `marks` are the keys that tell of them, those of a chat together. */
export async function streamedVideos(marks: readonly string[]): Promise<StreamedVideo[]> {
  const videos: StreamedVideo[] = [];
  let chat: { peer: string; messages: ChatMessage[] } | undefined;
  for (const mark of marks) {
    const [, prefix, peer, from, id] = MARK.exec(mark) as unknown as Mark;
    if (chat?.peer !== peer) chat = { peer, messages: await loadLocalChatMessages(peer) };
    const message = findMessage(chat.messages, { id, from });
    if (message?.mediaV2?.state !== 'final' || !isOnDevice(message)) continue;
    videos.push({ prefix, peer, message, bytes: message.mediaV2.actualBytes });
  }
  return videos;
}

/** The videos whose film is still on this device, each with its address. */
export async function withFilms(videos: readonly StreamedVideo[]): Promise<FoundVideo[]> {
  const found: FoundVideo[] = [];
  for (const video of videos) {
    const film = await loadLocalChatMediaV2(video.peer, video.message).catch(() => undefined);
    if (film) found.push({ ...video, uri: film.uri });
  }
  return found;
}

/**
 * The device's video module keeps streamed videos as whole files. Another device gets them in parts, as it has all other
 * files.
 */
export async function* streamedVideoRecords(
  { prefix, uri, bytes }: FoundVideo,
  identity: Identity,
): AsyncGenerator<BackupRecord> {
  for (let index = 0; index < partCount(bytes); index++) {
    const part = await files.read(uri, index * FILE_PART_BYTES, FILE_PART_BYTES);
    const clear = { index, base64: encodeBase64(part) };
    const value = await encryptLocalAsync(clear, identity);
    yield { store: 'attachment', key: `${prefix}part:${index}`, value, clear };
  }
}
