import type { LocalRecord, Times } from './local-record-format';

export type MarksRecord = Pick<
  LocalRecord,
  'reads' | 'homeAlertsSeenAt' | 'homeCallAlertsSeenAt' | 'homePeerSeenAt' | 'homeVoiceSeenAt'
>;

/** Up to which times the user has seen what came, by this device's clock. */
export class SeenMarks {
  /** The texts of a contact. */
  private reads: Times = new Map();
  /** What came from all contacts, missed calls, what came from one contact, and their voice messages. */
  private homeAlertsSeenAt = 0;
  private homeCallAlertsSeenAt = 0;
  private homePeerSeenAt: Times = new Map();
  private homeVoiceSeenAt: Times = new Map();

  load(record: MarksRecord): void {
    this.reads = record.reads;
    this.homeAlertsSeenAt = record.homeAlertsSeenAt;
    this.homeCallAlertsSeenAt = record.homeCallAlertsSeenAt;
    this.homePeerSeenAt = record.homePeerSeenAt;
    this.homeVoiceSeenAt = record.homeVoiceSeenAt;
  }

  /** A copy to be stored. */
  record(): MarksRecord {
    return {
      reads: new Map(this.reads),
      homeAlertsSeenAt: this.homeAlertsSeenAt,
      homeCallAlertsSeenAt: this.homeCallAlertsSeenAt,
      homePeerSeenAt: new Map(this.homePeerSeenAt),
      homeVoiceSeenAt: new Map(this.homeVoiceSeenAt),
    };
  }

  /** Nothing before the contact's chat was loaded for the first time. */
  readAt(peer: string): number | undefined {
    return this.reads.get(peer);
  }

  /** Whatever came from the contact. */
  seenAt(peer: string): number {
    return Math.max(this.homeAlertsSeenAt, this.homePeerSeenAt.get(peer) ?? 0);
  }

  callsSeenAt(peer: string): number {
    return Math.max(this.seenAt(peer), this.homeCallAlertsSeenAt);
  }

  voicesSeenAt(peer: string): number {
    return this.homeVoiceSeenAt.get(peer) ?? 0;
  }

  noteRead(peer: string, at: number): void {
    this.reads.set(peer, at);
  }

  /** The user has seen what came from a contact, or from everybody. */
  noteSeen(peer?: string): void {
    const now = Date.now();
    if (peer === undefined) this.homeAlertsSeenAt = Math.max(now, this.homeAlertsSeenAt);
    else this.homePeerSeenAt.set(peer, Math.max(now, this.homePeerSeenAt.get(peer) ?? 0));
  }

  noteCallsSeen(): void {
    this.homeCallAlertsSeenAt = Math.max(Date.now(), this.homeCallAlertsSeenAt);
  }

  /**
   * Somebody has just written or called, at `cameAt`: nobody has seen that yet. Marks that say so were set while the clock was
   * ahead, and would hide all news until it had caught up.
   */
  endAhead(peer: string, cameAt: number): void {
    const now = Date.now();
    const mend = (mark: number) => (mark > now ? Math.min(cameAt, now) - 1 : mark);
    this.homeAlertsSeenAt = mend(this.homeAlertsSeenAt);
    this.homeCallAlertsSeenAt = mend(this.homeCallAlertsSeenAt);
    for (const marks of [this.reads, this.homePeerSeenAt, this.homeVoiceSeenAt]) {
      const mark = marks.get(peer);
      if (mark !== undefined) marks.set(peer, mend(mark));
    }
  }

  forget(peer: string): void {
    for (const marks of [this.reads, this.homePeerSeenAt, this.homeVoiceSeenAt]) marks.delete(peer);
  }
}
