import type { DeletionReply, PacketMessage } from '../activities/packet-text';

/**
 * What each activity keeps of a deleted step, asked in this order: agreement, handoff, choose-together, rhythm,
 * experiment, challenge.
 */
const activityReplies: readonly ((message: PacketMessage) => DeletionReply | undefined)[] = [];

export function activityDeletionReply(message: PacketMessage): DeletionReply | undefined {
  for (const reply of activityReplies) {
    const found = reply(message);
    if (found) return found;
  }
  return undefined;
}
