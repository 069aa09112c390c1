/*
 * Keeps a working audio track on the sender of a call and reports the state of the microphone.
 * Muting, events of the watched track and questions from outside all end in `check`, which derives
 * the state and may plan one recovery. A recovery opens a second microphone beside the first,
 * swaps the track on the sender and only then stops the old one. `start` has to come first, as
 * without a sender `recover` does nothing. Since the call may end during a wait, `isClosed` is
 * asked again after it.
 */
import type { AudioRoute } from '@/native/android-runtime';
import type { MediaTrack, TrackStream } from '@/platform/media-stream';
import type { MediaSender, PeerConnection } from '@/platform/peer-connection';
import { appVisible } from '../devices/call-environment';
import { getMicrophone } from '../devices/capture';
import type { MicrophoneState } from '../state/call-state';
import { replaceTrack, stopTracks, watchTrack } from './tracks';

const RECOVERY_DELAY = 900;
const NOT_RECOVERED = 'Не удалось восстановить микрофон.';

type Options = {
  route(): AudioRoute;
  isClosed(): boolean;
  report(state: MicrophoneState): void;
};

type Microphone = { readonly stream: TrackStream; readonly track: MediaTrack };

/** The own voice in a call. A microphone that is lost is replaced, once by itself, else when the user asks. */
export class CallMicrophone {
  private sender: MediaSender | undefined;
  private current: Microphone | undefined;
  /** What is open: while the microphone is replaced there are two. */
  private readonly open = new Set<Microphone>();
  private isMuted = false;
  private reported: MicrophoneState | undefined;
  private recovery: Promise<void> | undefined;
  /**
   * Spent by an attempt of either kind, and given back once a working track is seen, so a broken
   * device isn't tried over and over.
   */
  private hasTriedRecovery = false;
  private recoveryTimer: ReturnType<typeof setTimeout> | undefined;
  private unwatch = () => {};

  constructor(private readonly options: Options) {}

  /** Opens the microphone and gives it to the connection. */
  async start(connection: PeerConnection): Promise<MediaSender> {
    const microphone = await this.capture('Микрофон не предоставил звук.');
    this.sender = connection.addTrack(microphone.track, microphone.stream);
    this.use(microphone);
    return this.sender;
  }

  /** Holds at once, also for a microphone that is still to come. */
  mute(isMuted: boolean): void {
    this.isMuted = isMuted;
    // Goes through `open`, not `current`: during a replacement the new track may be on the sender
    // already without being the current one.
    for (const { track } of this.open) track.enabled = !isMuted;
    this.check();
  }

  /** Looks whether the microphone still works. `isNewChance`: it may be replaced by itself again. */
  check(isNewChance = false): void {
    if (isNewChance) this.hasTriedRecovery = false;
    // During a recovery `replace` reports the states, and `use` checks again at its end, so a mute
    // made meanwhile is not lost.
    if (!this.current || this.recovery || this.options.isClosed()) return;
    const { track } = this.current;
    // `track.muted` means that the source gives no sound. The user's own mute is `enabled`, and
    // doesn't count as a loss.
    const isLost = track.readyState === 'ended' || track.muted;
    if (!isLost) {
      this.hasTriedRecovery = false;
      clearTimeout(this.recoveryTimer);
    }
    this.report(isLost ? 'interrupted' : this.isMuted ? 'muted' : 'ready');
    if (!isLost || this.hasTriedRecovery || !appVisible()) return;
    // Set before the timer runs, so that further events within the 900 ms plan no second one. Out
    // of sight this isn't reached, and the chance is kept.
    this.hasTriedRecovery = true;
    this.recoveryTimer = setTimeout(() => this.recover().catch(() => {}), RECOVERY_DELAY);
  }

  /** Replaces the microphone, where the app is in sight. Whoever asks meanwhile gets the same attempt. */
  async recover(): Promise<void> {
    if (!this.sender || this.options.isClosed() || !appVisible()) return;
    this.recovery ??= this.replace(this.sender);
    await this.recovery;
  }

  close(): void {
    this.unwatch();
    clearTimeout(this.recoveryTimer);
    for (const microphone of this.open) this.stop(microphone);
  }

  private async replace(sender: MediaSender): Promise<void> {
    this.hasTriedRecovery = true;
    clearTimeout(this.recoveryTimer);
    this.report('recovering');
    const replaced = this.current;
    let next: Microphone | undefined;
    try {
      next = await this.capture(NOT_RECOVERED);
      await replaceTrack(sender, next.track, NOT_RECOVERED);
    } catch (failure) {
      this.recovery = undefined;
      this.stop(next);
      if (this.options.isClosed()) return;
      this.report('interrupted');
      throw failure;
    }
    // Has to be cleared before `use`, whose `check` would otherwise return at once and leave the
    // state at `recovering`.
    this.recovery = undefined;
    if (this.options.isClosed()) return;
    this.stop(replaced);
    this.use(next);
  }

  private async capture(failure: string): Promise<Microphone> {
    const { route, isClosed } = this.options;
    const stream = await getMicrophone(route(), isClosed);
    const [track] = stream.getAudioTracks();
    // This stream isn't in `open` yet, so `close` can't reach it and it has to be stopped here.
    if (!track || isClosed()) {
      stopTracks(stream);
      throw new Error(track ? 'Вызов отменён.' : failure);
    }
    track.enabled = !this.isMuted;
    const microphone = { stream, track };
    this.open.add(microphone);
    return microphone;
  }

  private use(microphone: Microphone): void {
    this.current = microphone;
    this.unwatch();
    this.unwatch = watchTrack(microphone.track, () => this.check());
    this.check();
  }

  private stop(microphone: Microphone | undefined): void {
    // `delete` is true just once for a microphone, so one that `close` has stopped already isn't
    // stopped again.
    if (microphone && this.open.delete(microphone)) stopTracks(microphone.stream);
  }

  private report(state: MicrophoneState): void {
    if (state === this.reported) return;
    this.reported = state;
    this.options.report(state);
  }
}
