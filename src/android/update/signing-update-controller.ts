import { createListeners } from '@/basics/listeners';
import { createSingleFlight } from '@/basics/single-flight';
import type { SigningUpdaterModule } from '@/native/signing-updater';
import {
  type SigningUpdateAction,
  type SigningUpdateSnapshot,
  signingUpdateActionAllowed,
  signingUpdateSnapshot,
} from './updater-state';

export type SigningUpdateState = {
  readonly snapshot?: SigningUpdateSnapshot | undefined;
  /** The action that is under way. */
  readonly working?: SigningUpdateAction | undefined;
  /** A code, or the empty text. */
  readonly errorCode: string;
};

/** Shows screens how the update stands, and runs the user's steps one at a time. */
export class SigningUpdateController {
  private state: SigningUpdateState = { errorCode: '' };
  private readonly listeners = createListeners();
  private readonly refreshes = createSingleFlight<void>();
  /** Grows with every attachment and its end: what was asked for before changes nothing. */
  private epoch = 0;
  private isAttached = false;
  private isVisible = false;
  private wasBlocked = false;

  constructor(
    private readonly updater: SigningUpdaterModule,
    private readonly isBlocked: () => boolean = () => false,
  ) {}

  readonly subscribe = this.listeners.add;
  readonly snapshot = (): SigningUpdateState => this.state;

  /** Follows the updater until the function that it gives back is called. */
  attach(): () => void {
    this.isAttached = true;
    const own = ++this.epoch;
    // The end of what was begun before is not heard of any more.
    this.state = { ...this.state, working: undefined };
    let subscription: { remove(): void } | undefined;
    try {
      subscription = this.updater.addListener('updaterChanged', state => this.receive(state, own));
    } catch {
      this.publish({ errorCode: 'UPDATER_UNAVAILABLE' });
    }
    void this.refresh();
    return () => {
      if (own !== this.epoch) return;
      this.isAttached = false;
      this.epoch++;
      subscription?.remove();
    };
  }

  setVisible(isVisible: boolean): void {
    this.isVisible = isVisible;
  }

  /** To be called when a call begins or ends. */
  setBlocked(isBlocked: boolean): void {
    if (this.wasBlocked && !isBlocked && this.isVisible) void this.refresh();
    this.wasBlocked = isBlocked;
  }

  /** The user has come back, perhaps from the system's installer. */
  foreground(): void {
    if (this.isVisible || this.state.snapshot?.resumable) void this.refresh();
  }

  /** Never fails. */
  async refresh(): Promise<void> {
    if (!this.isAttached) return;
    const own = this.epoch;
    await this.refreshes(String(own), async () => {
      try {
        this.receive(await this.updater.getState(), own);
      } catch {
        if (own === this.epoch) this.publish({ errorCode: 'UPDATER_UNAVAILABLE' });
      }
    });
  }

  /** Never fails. */
  async act(action: SigningUpdateAction): Promise<void> {
    const { snapshot, working } = this.state;
    const isAllowed = signingUpdateActionAllowed(snapshot, action, this.isBlocked());
    if (!this.isAttached || working || !isAllowed) return;
    const own = this.epoch;
    this.publish({ working: action, errorCode: '' });
    let failure = {};
    try {
      this.receive(await this.updater[action](), own);
    } catch {
      failure = { errorCode: 'UPDATER_FAILED' };
    }
    if (own === this.epoch) this.publish({ working: undefined, ...failure });
  }

  private receive(state: unknown, epoch: number): void {
    if (epoch !== this.epoch) return;
    const snapshot = signingUpdateSnapshot(state);
    if (!snapshot) this.publish({ snapshot, errorCode: 'INVALID_NATIVE_STATE' });
    else if (snapshot.revision >= (this.state.snapshot?.revision ?? 0)) this.publish({ snapshot, errorCode: '' });
  }

  private publish(news: Partial<SigningUpdateState>): void {
    this.state = { ...this.state, ...news };
    this.listeners.notify();
  }
}
