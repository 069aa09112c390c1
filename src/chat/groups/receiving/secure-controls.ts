import { groupId, groupKey } from '@/model/messages/groups/group-record';
import { isReaction } from '@/model/messages/reactions';
import type { SecureReceivedMessage } from '@/secure/protocol/chat/received-message';
import { applyArchiveControls, unfinishedControls } from '../activity/archive-controls';
import { GroupProtocolError } from '../conversation/errors';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupArchiveControl } from '../conversation/history-record';
import { eraseLeftovers } from '../deletion/leftovers';
import type { GroupControlKind } from '../sending/wire-records';
import { MOST_IN_CONTROL } from './archive-rows';

/** Takes a receipt, reaction or deletion of the secure protocol. It waits for messages that aren't here yet. */
export async function receiveSecureControl(
  chat: GroupConversation,
  { id, sender: from, own, published, payload }: SecureReceivedMessage,
  type: GroupControlKind,
): Promise<void> {
  const { time, data } = payload;
  if (!isSound(type, from, data)) throw new GroupProtocolError('Повреждённое действие в общем чате.');
  const control: GroupArchiveControl = {
    ...{ seq: 0, expiresAt: Number.MAX_SAFE_INTEGER },
    ...{ id, from, time, type, data, secure: true },
  };
  const { publicKey } = chat;
  await chat.change(record => {
    const stored = record.archiveControls ?? [];
    const isKnown = stored.some(held => held.id === id && held.from === from);
    const controls = isKnown ? stored : [...stored, control];
    const messages = applyArchiveControls(record.messages, controls, publicKey);
    const isSent = own && published && record.controls.some(queued => queued.id === id);
    return {
      ...record,
      messages,
      archiveControls: unfinishedControls(controls, messages, publicKey),
      controls: isSent ? record.controls.filter(queued => queued.id !== id) : record.controls,
    };
  });
  if (type === 'delete') await eraseLeftovers(chat);
}

function isSound(type: GroupControlKind, sender: string, data: SecureReceivedMessage['payload']['data']): boolean {
  const { targetAuthor, targetId, emoji, ids, stage } = data;
  if (!groupKey(targetAuthor)) return false;
  if (type === 'reaction') return groupId(targetId) && isReaction(emoji);
  const isList = Array.isArray(ids) && ids.length > 0 && ids.length <= MOST_IN_CONTROL && ids.every(groupId);
  if (!isList) return false;
  return type === 'delete' ? targetAuthor === sender : stage === 'delivered' || stage === 'read';
}
