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
};

/** Whether a call was missed at `since` or later. */
export function isNewMissedCall({ incoming, reason, duration, time }: CallLogEntry, since: number): boolean {
  return incoming && reason === 'Пропущенный звонок' && duration === 0 && Number.isFinite(time) && time >= since;
}
