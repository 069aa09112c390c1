import { busyCall, type CallState, liveCall } from '@/calls/state/call-state';
import type { Dialog } from '../messenger/dialog';

/** Which call this device is in. There is one at a time, with whatever contact. */
export class DeviceCalls {
  private peer: string | undefined;
  private upgrade: { readonly peer: string } | undefined;
  private busy: { readonly peer: string; readonly session: string } | undefined;
  private endedByService: string | undefined;
  /** Rises with every beginning and end of a call. */
  private attempt = 0;

  constructor(private readonly dialogs: ReadonlyMap<string, Dialog>) {}

  /** The contact whose call is live. */
  get active(): string | undefined {
    return this.peer;
  }

  /** The contact whose text session is being turned into a voice call. */
  get upgrading(): string | undefined {
    return this.upgrade?.peer;
  }

  /** A call that has just ended unanswered, for the screen that offers to call again. */
  get busyFeedback(): { readonly peer: string; readonly session: string } | undefined {
    return this.busy;
  }

  /** The live call. */
  get current(): CallState | undefined {
    return this.peer === undefined ? undefined : this.dialogs.get(this.peer)?.call;
  }

  /** Names the live call and its contact; empty without one. */
  get activeReceptionSession(): string {
    return this.peer === undefined ? '' : `${this.peer}:${this.current?.session}`;
  }

  /** Whether a call is live, or about to be: other sounds and windows wait. */
  get isCalling(): boolean {
    return this.peer !== undefined || this.upgrade !== undefined;
  }

  /** Whether that call is one with the contact. */
  isWith(peer: string): boolean {
    return this.peer === peer || this.upgrading === peer;
  }

  /** Gives a test that says no once a call has begun or ended since. */
  follow(): () => boolean {
    const { attempt } = this;
    return () => this.attempt === attempt;
  }

  /** Whatever is under way for a call stops at its next step. Gives the test of `follow` for what takes its place. */
  interrupt(): () => boolean {
    this.attempt++;
    return this.follow();
  }

  /** The device is in a call with the contact from now on. Gives the test of `follow`, too. */
  enter(peer: string): () => boolean {
    this.peer = peer;
    this.busy = undefined;
    return this.interrupt();
  }

  leave(peer: string): void {
    if (this.peer === peer) this.peer = undefined;
  }

  /** Takes over how the call with the contact has changed. */
  note(peer: string, before: CallState, call: CallState): void {
    if (liveCall(call)) {
      this.peer = peer;
      this.busy = undefined;
      return;
    }
    this.leave(peer);
    if (liveCall(before) && call.session === before.session && busyCall(call)) this.noteBusy(peer, call);
  }

  noteBusy(peer: string, { session }: CallState): void {
    this.busy = { peer, session };
  }

  dismissBusy(): void {
    this.busy = undefined;
  }

  /** A voice call takes the place of a text session. Call what it gives once that is placed, or given up. */
  beginUpgrade(peer: string): () => void {
    const upgrade = { peer };
    this.upgrade = upgrade;
    return () => {
      if (this.upgrade === upgrade) this.upgrade = undefined;
    };
  }

  /** Whether a call of the contact may ring. An upgrade with them gives way to it. */
  makeWay(peer: string): boolean {
    if (this.upgrade && this.upgrade.peer !== peer) return false;
    this.upgrade = undefined;
    return this.peer === undefined || this.peer === peer;
  }

  /** Runs `hangup`, with which the phone's call service ends a call: it tells the server of that by itself. */
  endForService(session: string, hangup: () => void): void {
    this.endedByService = session;
    hangup();
    this.endedByService = undefined;
  }

  isEndedByService(session: string): boolean {
    return this.endedByService === session;
  }

  /** Whether anything but a live call was known of the contact. */
  forget(peer: string): boolean {
    const isUpgrading = this.upgrade?.peer === peer;
    const isBusy = this.busy?.peer === peer;
    this.leave(peer);
    if (isBusy) this.busy = undefined;
    if (isUpgrading) {
      this.upgrade = undefined;
      this.interrupt();
    }
    return isUpgrading || isBusy;
  }
}
