/*
 * Finds what a deleted step of an activity leaves behind by asking the reply function of one
 * activity after another.
 */
import type { AnyMessage } from '../messages/message-records';
import { agreementDeletionReply } from './agreement';
import { challengeDeletionReply } from './challenge/packet';
import { chooseTogetherDeletionReply } from './choose-together';
import { experimentDeletionReply } from './experiment/packet';
import { handoffDeletionReply } from './handoff';
import type { DeletionReply } from './packet-text';
import { sharedRhythmDeletionReply } from './rhythm/packet';

/**
 * What each activity keeps of a deleted step, asked in this order: agreement, handoff, choose-together, rhythm,
 * experiment, challenge.
 */
const activityReplies: readonly ((message: AnyMessage) => DeletionReply | undefined)[] = [
  agreementDeletionReply,
  handoffDeletionReply,
  chooseTogetherDeletionReply,
  sharedRhythmDeletionReply,
  experimentDeletionReply,
  challengeDeletionReply,
];

export function activityDeletionReply(message: AnyMessage): DeletionReply | undefined {
  // The first answer wins and the remaining functions aren't asked, so the order of the list
  // decides if two of them would answer for the same message.
  for (const reply of activityReplies) {
    const found = reply(message);
    if (found) return found;
  }
  // Nothing in the list claims the message.
  return undefined;
}
