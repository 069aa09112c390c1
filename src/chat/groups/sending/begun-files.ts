import { isHex } from '@/basics/record-checks';
import type { GroupConversation } from '../conversation/group-conversation';
import { mediaPrefix } from './blob-space';
import { findOwnMessage } from './waiting-messages';
import { waitingWireKey } from './waiting-wires';

/** The videos that are being sent in this process, by the key of their record and the message. */
export const activeVideoStages = new Set<string>();

/** The messages of a stored record. */
export function videoStageIds(text: string | null): string[] {
  if (text === null) return [];
  try {
    const ids: unknown = JSON.parse(text);
    if (Array.isArray(ids) && ids.every(id => isHex(id, 32)) && new Set(ids).size === ids.length) return ids;
  } catch {}
  throw new Error('Не удалось проверить очередь отправки.');
}

export const videoStagesOperations = {
  async changeVideoStage(this: GroupConversation, key: string, messageId: string, add: boolean): Promise<void> {
    await this.hub.storage.change(key, text => {
      const others = videoStageIds(text).filter(id => id !== messageId);
      const ids = add ? [...others, messageId] : others;
      return ids.length ? JSON.stringify(ids) : null;
    });
  },
};

/** Cleans up after videos whose sending ended before the history had them. */
export async function recoverVideoStages(chat: GroupConversation): Promise<void> {
  const { videoStageKey, hub, publicKey } = chat;
  for (const id of videoStageIds(await hub.storage.get(videoStageKey))) {
    chat.assertOpen();
    if (activeVideoStages.has(`${videoStageKey}:${id}`)) continue;
    const message = findOwnMessage(chat, id);
    if (!message || message.deleted) {
      await hub.storage.blobRemovePrefix(mediaPrefix(chat, { id, from: 'me', author: publicKey }));
      await hub.storage.blobRemove(waitingWireKey(chat, id));
    }
    await chat.changeVideoStage(videoStageKey, id, false);
  }
  chat.videoStagesChecked = true;
}
