/** How the way to the contact is. Only what was measured anew is there. */
export type LinkSample = {
  /** The share of packets that never arrived, 0 to 1. */
  loss?: number | undefined;
  /** In seconds. */
  jitter?: number | undefined;
  /** There and back, in seconds. */
  rtt?: number | undefined;
  /** What could be sent, in bit/s. */
  capacity?: number | undefined;
};

/** What the picture of a call goes by. */
export type VideoFeedbackSample = LinkSample & {
  /** Whether anything was measured since the last time. */
  fresh: boolean;
  /** Whether the processor holds the picture back; nothing when that isn't known. */
  encoderLimited?: boolean | undefined;
};

export function isCongested({ loss = 0, rtt = 0, jitter = 0 }: LinkSample): boolean {
  return loss >= 0.05 || rtt > 0.5 || jitter > 0.06;
}

/** What wasn't measured doesn't count as good, save for the jitter. */
export function isClear({ loss = 1, rtt = 1, jitter = 0 }: LinkSample): boolean {
  return loss <= 0.01 && rtt < 0.25 && jitter < 0.025;
}

/** What the voice needs of the way, in bit/s. `audioRate` in kbit/s. */
export function voiceReserve(audioRate: number): number {
  return Math.max(64_000, 2000 * Math.min(64, audioRate));
}
