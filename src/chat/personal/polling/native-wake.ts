import { nativeSignalReceptionAllowed, type ReceptionContext } from '@/android/reception/reception-work';
import { findMessage } from '@/model/messages/history-merge';
import type { Messenger } from '../messenger/messenger';
import type { InboxEnvelope } from '../transport/deliver';
import { envelopeKey, giveWayToCalls } from './inbox-read';

const MOST_FOLLOWING = 10;

/** A push for a message, while the phone gives time for it. */
export type BackgroundMessageWake = {
  isCurrent(): boolean;
  /** The user was told of a message. */
  finish(): void;
  readonly finished: Promise<'finished'>;
};

/** The notice of a message that comes while a push is dealt with. */
export type BackgroundMessageNotice = {
  /** Whether it may still be posted. */
  current(): boolean;
  /** Set once it is being posted. */
  work?: Promise<void>;
};

export const nativeWakeOperations = {
  /**
   * Receives for the phone's service: for a push, or without `wake` when it is time to look. A call asks to "retry" as long
   * as its time isn't over and the server was not reached.
   */
  async receiveNativeWake(this: Messenger, wake?: ReceptionContext): Promise<'retry' | undefined> {
    const isCurrent = () => !this.closed && (!wake || (Date.now() < wake.deadline && wake.isCurrent?.() !== false));
    if (this.closed) return undefined;
    const revision = ++this.inboxRevision;
    this.heartbeatAt = 0;
    this.inboxAt = 0;
    // What was read ahead before may not have it.
    this.nextReception = undefined;
    if (!isCurrent()) return undefined;
    this.inboxPace.hurry();
    const message = wake?.kind === 'message' ? createMessageWake(isCurrent) : undefined;
    if (message) this.backgroundMessageWake = message;
    this.prepareNextReception(wake);
    try {
      if (this.pollWork) {
        // It may have asked for the inbox before the message came.
        if (message) this.receiveMessagesNow?.();
        else giveWayToCalls(this).catch(() => {});
        if ((await pollOrNotice(this.pollWork, message)) === 'finished') return undefined;
      }
      if (!isCurrent()) return undefined;
      if (this.completedReceptionRevision < revision) {
        if (wake?.kind === 'call' && !(await mayReceiveCalls(this))) return undefined;
        this.heartbeatAt = 0;
        this.inboxAt = 0;
        if ((await pollOrNotice(this.poll(), message)) === 'finished') return undefined;
      }
      if (wake?.kind !== 'call') await followUp(this, message, isCurrent);
    } finally {
      if (this.backgroundMessageWake === message) this.backgroundMessageWake = undefined;
    }
    const isMissing = this.server === 'offline' || this.completedReceptionRevision < revision;
    const mayRetry =
      wake?.kind === 'call' && isCurrent() && this.server !== 'unconfigured' && this.server !== 'unauthorized';
    return mayRetry && isMissing ? 'retry' : undefined;
  },
};

/** Delivers a message while a push is dealt with, which is over once the user was told of one. */
export async function deliverForPush(
  hub: Messenger,
  wake: BackgroundMessageWake,
  envelope: InboxEnvelope,
  deliver: () => Promise<void>,
): Promise<void> {
  const key = envelopeKey(envelope);
  const { messages } = hub.dialogs.get(envelope.sender)!;
  const isKnown = findMessage(messages, { id: envelope.id, from: 'peer' }) !== undefined;
  const notice: BackgroundMessageNotice = { current: wake.isCurrent };
  hub.backgroundMessageNotices.set(key, notice);
  try {
    await deliver();
    await notice.work;
  } finally {
    hub.backgroundMessageNotices.delete(key);
  }
  if (notice.work || isKnown) wake.finish();
}

function createMessageWake(isCurrent: () => boolean): BackgroundMessageWake {
  let finish = () => {};
  const finished = new Promise<'finished'>(resolve => {
    finish = () => resolve('finished');
  });
  return { isCurrent, finish, finished };
}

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
  const isOver = () => !isCurrent() || hub.server !== 'online' || hub.inboxAt !== 0;
  for (let polls = 0; polls < MOST_FOLLOWING && hub.inboxPace.isSlow; polls++) {
    // The inbox is due again once these are in their chats.
    await pollOrNotice(hub.incoming.drainMessages(), message);
    if (isOver() || (await pollOrNotice(hub.poll(), message)) === 'finished') return;
  }
}

async function mayReceiveCalls({ server }: Messenger): Promise<boolean> {
  return server !== 'unauthorized' && (await nativeSignalReceptionAllowed());
}
