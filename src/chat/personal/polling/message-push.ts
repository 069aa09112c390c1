import { type NativeMessageNotice, notifyNativeMessage } from '@/android/push/message-notices';
import type { InboxEnvelope } from '../reception/inbox';
import { envelopeKey } from './inbox-read';

/** A push for a message, while the phone gives time for it. */
export type BackgroundMessageWake = {
  isCurrent(): boolean;
  /** The user was told of a message. */
  finish(): void;
  readonly finished: Promise<'finished'>;
};

/** The notice of a message that comes while a push is dealt with. */
type BackgroundMessageNotice = {
  /** Whether it may still be posted. */
  current(): boolean;
  /** Set once it is being posted. */
  work?: Promise<void>;
};

/** Sees to it that a push for a message is over once the user was told of one, and not before. */
export class MessagePush {
  private wake: BackgroundMessageWake | undefined;
  /** By sender and envelope. */
  private readonly notices = new Map<string, BackgroundMessageNotice>();

  /** The push that is dealt with now. */
  get current(): BackgroundMessageWake | undefined {
    return this.wake?.isCurrent() ? this.wake : undefined;
  }

  begin(isCurrent: () => boolean): BackgroundMessageWake {
    let finish = () => {};
    const finished = new Promise<'finished'>(resolve => {
      finish = () => resolve('finished');
    });
    this.wake = { isCurrent, finish, finished };
    return this.wake;
  }

  /** A later one goes on. */
  end(wake: BackgroundMessageWake | undefined): void {
    if (this.wake === wake) this.wake = undefined;
  }

  /** Delivers a message while `wake` is dealt with. Of one that is known already nobody has to be told. */
  async deliver(
    wake: BackgroundMessageWake,
    envelope: InboxEnvelope,
    isKnown: boolean,
    deliver: () => Promise<void>,
  ): Promise<void> {
    const key = envelopeKey(envelope);
    const notice: BackgroundMessageNotice = { current: wake.isCurrent };
    this.notices.set(key, notice);
    try {
      await deliver();
      await notice.work;
    } finally {
      this.notices.delete(key);
    }
    if (notice.work || isKnown) wake.finish();
  }

  /** Announces a message where nobody sees it. For one that a push brought, the push waits until that is done. */
  notifyIncomingMessage(notice: NativeMessageNotice): void {
    const awaited = this.notices.get(`${notice.peer}:${notice.id}`);
    const work = notifyNativeMessage(notice, awaited && (() => awaited.current()));
    if (awaited) awaited.work = work;
  }
}
