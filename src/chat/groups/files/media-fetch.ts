import type { VoiceMessage } from '@/core/formats/voice-message';
import type { GroupMessage } from '@/model/messages/message-records';
import type { GroupCore } from '../conversation/group-core';
import { checkMediaCancelled } from './file-checks';
import { fetchFile, fetchVoice } from './remote-file';

export type FetchedGroupMedia = { bytes?: Uint8Array; voice?: VoiceMessage };

export async function fetchRemoteMedia(
  chat: GroupCore,
  message: GroupMessage,
  signal?: AbortSignal,
): Promise<FetchedGroupMedia | undefined> {
  checkMediaCancelled(signal);
  chat.assertOpen();
  if (message.deleted || message.remote?.recipientEpoch !== chat.epoch) {
    throw new Error('Файл уже недоступен в истории сервера.');
  }
  return message.voice ? { voice: await fetchVoice(chat, message, signal) } : fetchFile(chat, message, signal);
}
