import type { CallLogEntry } from '@/calls/state/call-log-entry';
import { isStartCallFailure } from '@/calls/state/call-state';
import type { ChatMessage } from '@/model/messages/message-records';

export type ChatCalls = {
  /** Of one contact, newest first. */
  logs: readonly CallLogEntry[];
  messages: readonly ChatMessage[];
  clearedAt: number;
  /** Up to then, calls that could not begin are of no interest any more. */
  dismissedAt: number;
};

/** When the two last reached each other in writing, or what failed before was dismissed. */
export function failuresForgottenAt({ messages, dismissedAt }: Pick<ChatCalls, 'messages' | 'dismissedAt'>): number {
  const arrived = messages.findLast(({ from, status }) => from === 'peer' || status !== 'pending');
  return Math.max(dismissedAt, arrived?.time ?? 0);
}

/** The calls that stand among the messages. Of those that could not begin it is the last, until something is written. */
export function shownCalls(calls: ChatCalls): CallLogEntry[] {
  const recent = calls.logs.filter(log => log.time > calls.clearedAt);
  const hasBegun = ({ reason }: CallLogEntry) => !isStartCallFailure(reason);
  if (recent.every(hasBegun)) return recent;
  const forgottenAt = failuresForgottenAt(calls);
  const failure = recent.find(log => !hasBegun(log));
  return recent.filter(log => hasBegun(log) || (log === failure && log.time > forgottenAt));
}
