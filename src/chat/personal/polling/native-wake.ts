import { nativeSignalReceptionAllowed, type ReceptionContext } from '@/android/reception/reception-work';
import type { Messenger } from '../messenger/messenger';
import type { BackgroundMessageWake } from './message-push';
import { isShutOut } from './server-state';
import { giveWayToCalls } from './urgent-dialogs';

const MOST_FOLLOWING = 10;

export const nativeWakeOperations = {
  /**
   * Receives for the phone's service: for a push, or without `wake` when it is time to look. A call asks to "retry" as long
   * as its time isn't over and the server was not reached.
   */
  async receiveNativeWake(this: Messenger, wake?: ReceptionContext): Promise<'retry' | undefined> {
    const isCurrent = () => !this.closed && (!wake || (Date.now() < wake.deadline && wake.isCurrent?.() !== false));
    if (this.closed) return undefined;
    const { timetable } = this;
    timetable.askForPresence();
    const revision = timetable.askForInbox();
    // What was read ahead before may not have it.
    this.nextReception = undefined;
    if (!isCurrent()) return undefined;
    this.inboxPace.hurry();
    const message = wake?.kind === 'message' ? this.messagePush.begin(isCurrent) : undefined;
    this.prepareNextReception(wake);
    try {
      if (this.pollWork) {
        // It may have asked for the inbox before the message came.
        if (message) this.receiveMessagesNow?.();
        else giveWayToCalls(this).catch(() => {});
        if ((await pollOrNotice(this.pollWork, message)) === 'finished') return undefined;
      }
      if (!isCurrent()) return undefined;
      if (!timetable.hasReceived(revision)) {
        if (wake?.kind === 'call' && !(await mayReceiveCalls(this))) return undefined;
        timetable.askAgain();
        if ((await pollOrNotice(this.poll(), message)) === 'finished') return undefined;
      }
      if (wake?.kind !== 'call') await followUp(this, message, isCurrent);
    } finally {
      this.messagePush.end(message);
    }
    const isMissing = this.server === 'offline' || !timetable.hasReceived(revision);
    const mayRetry = wake?.kind === 'call' && isCurrent() && this.server !== 'unconfigured' && !isShutOut(this);
    return mayRetry && isMissing ? 'retry' : undefined;
  },
};

/** Whichever comes first. */
function pollOrNotice(poll: Promise<void>, message: BackgroundMessageWake | undefined): Promise<unknown> {
  return message ? Promise.race([poll, message.finished]) : poll;
}

/** On a slow network short messages come first: what had no room beside them comes with polls of their own, right after that. */
async function followUp(
  hub: Messenger,
  message: BackgroundMessageWake | undefined,
  isCurrent: () => boolean,
): Promise<void> {
  const isOver = () => !isCurrent() || hub.server !== 'online' || !hub.timetable.isInboxWanted;
  for (let polls = 0; polls < MOST_FOLLOWING && hub.inboxPace.isSlow; polls++) {
    // The inbox is due again once these are in their chats.
    await pollOrNotice(hub.incoming.drainMessages(), message);
    if (isOver() || (await pollOrNotice(hub.poll(), message)) === 'finished') return;
  }
}

async function mayReceiveCalls(hub: Messenger): Promise<boolean> {
  return !isShutOut(hub) && (await nativeSignalReceptionAllowed());
}
