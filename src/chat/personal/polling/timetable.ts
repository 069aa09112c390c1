import { timePassed } from '@/basics/time-passed';

const HEARTBEAT_MS = 6000;

/**
 * What the server is to be asked next: who may write and who is there, and what waits in the inbox. Whoever asks for something
 * gets it with the next poll; a revision tells whether a poll that has begun before can have it.
 */
export class Timetable {
  /** When the server last took this device's presence, and when the inbox was last read to its end; 0 for the next poll. */
  private heartbeatAt = 0;
  private inboxAt = 0;
  private inboxChanges = 0;
  private listChanges = 0;
  /** The inbox revision up to which everything was received. */
  private received = -1;
  private isPollWanted = false;
  private isRefreshWanted = false;
  private hasSecureNews = false;

  /** Rises with all that may be new in the inbox. */
  get inboxRevision(): number {
    return this.inboxChanges;
  }

  /** Rises with all that may be new of removals and blocks. */
  get privacyRevision(): number {
    return this.listChanges;
  }

  get isHeartbeatDue(): boolean {
    return timePassed(this.heartbeatAt) > HEARTBEAT_MS;
  }

  /** Whether somebody has asked for the inbox. */
  get isInboxWanted(): boolean {
    return this.inboxAt === 0;
  }

  /** Milliseconds since the inbox was read to its end. */
  get inboxAge(): number {
    return timePassed(this.inboxAt);
  }

  /** Whether secure messages are to be fetched before all else. */
  get isSecureWanted(): boolean {
    return this.hasSecureNews;
  }

  /** The server is told of this device anew, and says who is there. */
  askForPresence(): void {
    this.heartbeatAt = 0;
  }

  /** The same, and who may write. */
  askForLists(): void {
    this.askForPresence();
    this.listChanges++;
  }

  /** Gives the revision that has the news. */
  askForInbox(): number {
    this.inboxAt = 0;
    return ++this.inboxChanges;
  }

  askForSecure(): void {
    this.hasSecureNews = true;
  }

  /** A poll has missed what was asked for. */
  askAgain(): void {
    this.heartbeatAt = 0;
    this.inboxAt = 0;
  }

  /** Another poll follows the one that runs, which may miss what has just come. */
  askForPoll(withLists = false): void {
    this.isPollWanted = true;
    if (withLists) this.isRefreshWanted = true;
  }

  notePresence(): void {
    this.heartbeatAt = Date.now();
  }

  /** The inbox was read to its end as it was at this revision. */
  noteInbox(revision: number, at = Date.now()): void {
    if (revision === this.inboxChanges) this.inboxAt = at;
  }

  noteSecure(): void {
    this.hasSecureNews = false;
  }

  noteReceived(revision: number): void {
    this.received = Math.max(this.received, revision);
  }

  hasReceived(revision: number): boolean {
    return this.received >= revision;
  }

  /** A poll has ended. Whether the next one is to follow at once. */
  endPoll(): boolean {
    const { isPollWanted } = this;
    // What was asked for during the poll may have come too late for it.
    if (this.isRefreshWanted && !this.hasReceived(this.inboxChanges)) this.askForPresence();
    this.isPollWanted = false;
    this.isRefreshWanted = false;
    return isPollWanted;
  }
}
