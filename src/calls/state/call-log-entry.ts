import { CALL_MISSED } from './call-ends';

export type UntoldEnd = 'ended' | 'missed';

/** One call as the list of calls shows it. */
export type CallLogEntry = {
  /** The call's session, 32 hex characters. */
  readonly id: string;
  readonly peer: string;
  /** The contact's name when the call ended. */
  readonly name: string;
  /** When it ended, or was refused. */
  readonly time: number;
  readonly incoming: boolean;
  readonly video: boolean;
  /** How it ended, as a Russian text. */
  readonly reason: string;
  /** In whole seconds; 0 for a call that was never connected. */
  readonly duration: number;
  /** What the contact hasn't been told yet: that the call is over, or that they have missed it, too. */
  readonly untold?: UntoldEnd;
};

export function isMissedCall({ reason }: Pick<CallLogEntry, 'reason'>): boolean {
  return reason === CALL_MISSED;
}

/** Whether the contact called, and nobody has spoken with them. */
export function isUnansweredCall(call: CallLogEntry): boolean {
  return call.incoming && isMissedCall(call) && call.duration === 0;
}
