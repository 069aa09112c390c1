import { agreementDeletionReply } from '../activities/agreement';
import { challengeDeletionReply } from '../activities/challenge/packet';
import { chooseTogetherDeletionReply } from '../activities/choose-together';
import { experimentDeletionReply } from '../activities/experiment/packet';
import { handoffDeletionReply } from '../activities/handoff';
import type { DeletionReply, PacketMessage } from '../activities/packet-text';
import { sharedRhythmDeletionReply } from '../activities/rhythm/packet';

/**
 * What each activity keeps of a deleted step, asked in this order: agreement, handoff, choose-together, rhythm,
 * experiment, challenge.
 */
const activityReplies: readonly ((message: PacketMessage) => DeletionReply | undefined)[] = [
  agreementDeletionReply,
  handoffDeletionReply,
  chooseTogetherDeletionReply,
  sharedRhythmDeletionReply,
  experimentDeletionReply,
  challengeDeletionReply,
];

export function activityDeletionReply(message: PacketMessage): DeletionReply | undefined {
  for (const reply of activityReplies) {
    const found = reply(message);
    if (found) return found;
  }
  return undefined;
}
