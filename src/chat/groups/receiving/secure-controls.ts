/*
 * Checks a control of the secure protocol, then applies it to the chat's record in one change,
 * together with the controls stored earlier. What is still unfinished afterwards stays in the
 * record, where a message that comes later can meet it.
 */
import type { SecureReceivedMessage } from '@/secure/protocol/chat/received-message';
import { applyArchiveControls, unfinishedControls } from '../activity/archive-controls';
import { withoutControls } from '../changes/waiting-changes';
import { GroupProtocolError } from '../conversation/errors';
import type { GroupCore } from '../conversation/group-core';
import type { GroupArchiveControl } from '../conversation/history-record';
import { eraseLeftovers } from '../deletion/leftovers';
import type { GroupControlKind } from '../sending/wire-records';
import { isReactionData, isReceiptData, namesMessages } from './control-data';

/** Takes a receipt, reaction or deletion of the secure protocol. It waits for messages that aren't here yet. */
export async function receiveSecureControl(
  chat: GroupCore,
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
    // A repeat is known by its id and sender together. It isn't stored twice, though the stored
    // controls are applied again.
    const isKnown = stored.some(held => held.id === id && held.from === from);
    const controls = isKnown ? stored : [...stored, control];
    const messages = applyArchiveControls(record.messages, controls, publicKey);
    // What is unfinished is judged against the messages just changed, not the old ones. An own
    // control that was published also leaves the sending queue, found there by its id.
    return {
      ...record,
      messages,
      archiveControls: unfinishedControls(controls, messages, publicKey),
      controls: own && published ? withoutControls(record.controls, new Set([id])) : record.controls,
    };
  });
  if (type === 'delete') await eraseLeftovers(chat);
}

/**
 * A deletion must come from the author of its messages: Boris can't delete Clara's. Reactions are
 * tested first because they name one targetId, not a list of ids.
 */
function isSound(type: GroupControlKind, sender: string, data: SecureReceivedMessage['payload']['data']): boolean {
  if (type === 'reaction') return isReactionData(data);
  if (!namesMessages(data) || !data.ids.length) return false;
  return type === 'delete' ? data.targetAuthor === sender : isReceiptData(data);
}
