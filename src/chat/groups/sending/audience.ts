import { type GroupPeople, groupAudience, type Stay } from '@/model/messages/groups/group-record';
import type { GroupMessage } from '@/model/messages/message-records';
import { GroupAudienceChangedError } from '../conversation/errors';
import type { GroupCore } from '../conversation/group-core';
import type { OrdinaryWire } from './wire-records';

/** Whom a message of the own profile is for, when these are the people of the group. Nobody waits for the invited ones. */
export function audienceOf(group: GroupPeople, ownKey: string) {
  const others = (stays: readonly Stay[]) => stays.filter(({ publicKey }) => publicKey !== ownKey);
  return {
    recipients: others(group.members).map(({ publicKey }) => publicKey),
    recipientEpochs: Object.fromEntries(others(groupAudience(group)).map(({ publicKey, epoch }) => [publicKey, epoch])),
  };
}

/** Whether a message was written for all who are in the group now. Who has left since does not matter; who has come does. */
export function hasOriginalAudience(
  chat: GroupCore,
  { recipientEpochs }: Pick<GroupMessage, 'recipientEpochs'>,
  stored?: OrdinaryWire,
): boolean {
  const { publicKey, summary } = chat;
  const sealedFor = stored?.deliveries.map(({ recipient, epoch }) => [recipient, epoch] as const);
  const epochs = new Map(recipientEpochs ? Object.entries(recipientEpochs) : sealedFor);
  const isKnown = recipientEpochs !== undefined || sealedFor !== undefined;
  const others = summary.members.filter(member => member.publicKey !== publicKey);
  return isKnown && others.every(member => epochs.get(member.publicKey) === member.epoch);
}

/** Both fail with `GroupAudienceChangedError`. */
export function assertOriginalAudience(
  chat: GroupCore,
  message: Pick<GroupMessage, 'recipientEpochs'>,
  stored?: OrdinaryWire,
): void {
  if (!hasOriginalAudience(chat, message, stored)) throw new GroupAudienceChangedError();
}

export function assertWireAudience(chat: GroupCore, message: GroupMessage, wire: OrdinaryWire): void {
  const { senderEpoch, recipientEpochs, recipients } = message;
  const isMeant = ({ recipient, epoch }: { recipient: string; epoch: string }) => {
    if (recipient === chat.publicKey) return epoch === senderEpoch;
    return recipientEpochs ? recipientEpochs[recipient] === epoch : (recipients?.includes(recipient) ?? true);
  };
  if (wire.senderEpoch !== senderEpoch || !wire.deliveries.every(isMeant)) throw new GroupAudienceChangedError();
}
