import type { SecureCheckpoint } from '@/core/formats/secure-checkpoint';
import { findMessage } from '@/model/messages/history-merge';
import type { ChatMessage } from '@/model/messages/message-records';
import { SECURE_MESSAGING_REQUIRED } from '@/net/api/fence/secure-switches';
import { prepareSecureChat } from '@/secure/protocol/chat/sending';
import type { SendLane } from '../../message-send-queue';
import type { OutgoingIntent } from '../../outgoing-intent';
import type { ChatCore } from '../conversation/chat-core';
import type { Conversation } from '../conversation/conversation';
import type { OutgoingPlace } from '../conversation/outgoing-places';
import { awaitsOrdinarySending } from '../conversation/work-index';

/** A place whose message is being stored now. */
export type OutgoingClaim = {
  readonly intent: OutgoingIntent;
  readonly place: OutgoingPlace;
  /** The place was taken for this save alone: nobody else can give it up. */
  readonly automatic: boolean;
  /** Fires when the user clears the chat meanwhile. */
  readonly cleared: AbortSignal;
};

export const acceptMessageOperations = {
  claimOutgoing(this: Conversation, lane: SendLane, given?: OutgoingIntent): OutgoingClaim {
    const intent = given ?? this.reserveOutgoing(lane);
    this.assertOpen();
    const place = this.outgoingIntents.get(intent);
    if (place?.phase !== 'reserved') throw new Error('Диалог закрыт.');
    place.phase = 'saving';
    return { intent, place, automatic: !given, cleared: this.departures.cleared };
  },

  /** Stores a new own message: from then on it is sent, whatever becomes of this run of the app. Called inside `serialize`. */
  async appendOutgoing(this: Conversation, message: ChatMessage): Promise<void> {
    await this.commit([message]);
    const stored = findMessage(this.messages, message);
    if (stored && awaitsOrdinarySending(stored)) void this.promoteOutgoingContact();
  },
};

export function assertNotCancelled(claim: OutgoingClaim | undefined): void {
  if (claim?.place.cancelRequested || claim?.cleared.aborted) throw new Error('Отправка отменена.');
}

/** A message or letter as a secure chat keeps it: with the audience that it was written for. */
export function withAudience<Item extends object>(item: Item, checkpoint: SecureCheckpoint | undefined): Item {
  if (!checkpoint) return item;
  return { ...item, secureCheckpoint: checkpoint, secureRoom: checkpoint.room, secureSender: checkpoint.device };
}

/**
 * What was written before all chats had to be secure has no audience. In a chat of two it can only be meant for the other one: this
 * is the audience of now, once there is one. Nothing for whatever needs none.
 */
export async function lateAudience(
  { identity, secureTarget }: Pick<ChatCore, 'identity' | 'secureTarget'>,
  { secureCheckpoint }: { readonly secureCheckpoint?: SecureCheckpoint | undefined },
): Promise<SecureCheckpoint | undefined> {
  if (!SECURE_MESSAGING_REQUIRED || secureCheckpoint) return undefined;
  return prepareSecureChat(identity.publicKey, secureTarget);
}
