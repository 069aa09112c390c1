import { createSerialQueue } from '@/basics/serial-queue';
import { failureText } from '@/core/i18n/failure-text';
import type { CameraFacing, MediaTrack, TrackStream } from '@/platform/media-stream';
import type { MediaSender } from '@/platform/peer-connection';
import { appVisible } from '../devices/call-environment';
import { getCamera } from '../devices/capture';
import type { CameraState } from '../state/call-state';
import type { PeerSessionCallbacks } from './peer-session';
import type { PictureBudget } from './picture-budget';
import { callVideoCaptureProfile, LARGE_PICTURE_BITRATE } from './sdp-profile';
import { replaceTrack, stopTracks, watchTrack } from './tracks';
import { limitVideo } from './video-limit';

const NO_VIDEO_CALL = 'Камера доступна только в видеозвонке.';
const STARTING = 'Камера ещё включается.';
const NO_PICTURE = 'Камера не предоставила изображение.';

type Options = {
  budget: PictureBudget;
  isClosed(): boolean;
  isConnected(): boolean;
  report: PeerSessionCallbacks['camera'];
  /** Another own picture is to be shown. */
  changed(): void;
  /** For the report on how the call went. */
  note(state: string): void;
};

type Camera = {
  readonly stream: TrackStream;
  readonly track: MediaTrack;
  readonly facing: CameraFacing;
  /** The bits a second for which its picture is large enough. */
  ceiling: number;
  hasTriedLargerPicture: boolean;
  /** It is there, and not sent: the voice comes first. */
  isResting: boolean;
};

/** The own picture in a video call. It is taken only while the app is in sight. */
export class CallCamera {
  private state: CameraState = 'off';
  private facing: CameraFacing = 'user';
  private running: Camera | undefined;
  private sender: MediaSender | undefined;
  /** Counts starts and stops: one that was overtaken gives up. */
  private generation = 0;
  /** The call begins with a picture as soon as that can be taken. */
  private isAwaited = false;
  /** What changes the sender, one after the other. */
  private readonly writes = createSerialQueue();
  private unwatch = () => {};

  constructor(private readonly options: Options) {}

  get stream(): TrackStream | undefined {
    return this.running?.stream;
  }

  get isOn(): boolean {
    return this.state === 'on';
  }

  /** The call has a picture, and this sends it. */
  attach(sender: MediaSender): void {
    this.sender = sender;
    this.isAwaited = true;
  }

  /** Starts the camera with which the call begins, unless it has, or can't yet. */
  async startFirst(): Promise<void> {
    if (!this.isAwaited || this.options.isClosed() || !appVisible()) return;
    this.isAwaited = false;
    await this.start('user');
  }

  /** As `startFirst`, in a call that goes on without a picture: people are told why there is none. */
  async tryFirst(): Promise<void> {
    const generation = this.generation + 1;
    try {
      await this.startFirst();
    } catch (failure) {
      if (!this.options.isClosed() && this.generation === generation) this.report('interrupted', failureText(failure));
    }
  }

  async setEnabled(isEnabled: boolean): Promise<void> {
    if (!this.sender || this.options.isClosed()) throw new Error(NO_VIDEO_CALL);
    if (!isEnabled) return this.stop();
    if (this.isOn) return;
    if (this.state === 'starting') throw new Error(STARTING);
    this.isAwaited = false;
    await this.start(this.facing);
  }

  async switch(): Promise<void> {
    if (this.state === 'starting') throw new Error(STARTING);
    if (!this.isOn) throw new Error('Сначала включите камеру.');
    await this.start(this.facing === 'user' ? 'environment' : 'user');
  }

  /** The app is out of sight. A first picture is still awaited. */
  pause(): void {
    if (!this.sender) return;
    const { isAwaited } = this;
    this.stop();
    this.isAwaited = isAwaited;
  }

  stop(): void {
    const { sender } = this;
    this.drop();
    this.options.budget.reset();
    if (sender) this.write(() => replaceTrack(sender, null, '')).catch(() => {});
    this.report('off');
  }

  close(): void {
    this.drop();
    this.state = 'off';
  }

  /** Brings what is sent in line with the budget. */
  async adapt(): Promise<void> {
    await this.write(async () => {
      const { running, sender } = this;
      if (!running || !sender) return;
      await this.limit(running, sender);
      if (this.isCurrent(running) && running.track.readyState !== 'ended' && appVisible()) {
        await this.rest(running, sender);
      }
    });
  }

  private async start(facing: CameraFacing): Promise<void> {
    const { budget, isClosed } = this.options;
    const { sender } = this;
    if (!sender || isClosed()) throw new Error(NO_VIDEO_CALL);
    if (!appVisible()) throw new Error('Вернитесь в «RUVI», чтобы включить камеру.');
    this.drop();
    const { generation } = this;
    const isOvertaken = () => isClosed() || generation !== this.generation;
    this.report('starting');
    const { ceiling } = budget;
    let stream: TrackStream | undefined;
    try {
      stream = await getCamera(facing, ceiling);
      const [track] = stream.getVideoTracks();
      if (!track) throw new Error(NO_PICTURE);
      const camera = { stream, track, facing, ceiling, hasTriedLargerPicture: false, isResting: false };
      await this.write(async () => {
        if (isOvertaken()) return;
        camera.isResting = budget.isResting;
        track.enabled = !camera.isResting;
        await replaceTrack(sender, camera.isResting ? null : track, NO_PICTURE);
      });
      if (isOvertaken()) return stopTracks(stream);
      if (!appVisible()) {
        stopTracks(stream);
        return this.stop();
      }
      this.use(camera);
    } catch (failure) {
      stopTracks(stream);
      if (isOvertaken()) return;
      this.report('off');
      throw failure;
    }
    await this.adapt();
  }

  private use(camera: Camera): void {
    const { track, facing } = camera;
    this.running = camera;
    this.facing = facing;
    this.unwatch = watchTrack(track, () => {
      if (track.readyState !== 'ended') return;
      this.stop();
      this.report('interrupted');
    });
    this.report('on');
  }

  /** Frees the camera, and overtakes one that is being opened. */
  private drop(): void {
    this.generation++;
    this.isAwaited = false;
    this.unwatch();
    stopTracks(this.running?.stream);
    this.running = undefined;
  }

  private isCurrent(camera: Camera): boolean {
    return this.running === camera && !this.options.isClosed();
  }

  private async limit(camera: Camera, sender: MediaSender): Promise<void> {
    const { budget, note } = this.options;
    const isCurrent = () => this.isCurrent(camera);
    await this.enlarge(camera);
    if (!isCurrent()) return;
    try {
      await limitVideo(sender, () => budget.target(camera.track.getSettings(), camera.ceiling), isCurrent);
    } catch {
      note('video-limit-unavailable');
    }
  }

  /** A camera that was opened for less gives a larger picture once that may be sent. */
  private async enlarge(camera: Camera): Promise<void> {
    const { budget, note } = this.options;
    const { ceiling } = budget;
    const isTooSmall = camera.ceiling < LARGE_PICTURE_BITRATE && ceiling >= LARGE_PICTURE_BITRATE;
    if (!isTooSmall || !budget.isWhole || camera.hasTriedLargerPicture || !appVisible()) return;
    camera.hasTriedLargerPicture = true;
    try {
      await camera.track.applyConstraints({ facingMode: camera.facing, ...callVideoCaptureProfile(ceiling) });
      camera.ceiling = ceiling;
    } catch {
      note('video-capture-upgrade-unavailable');
    }
  }

  /** Takes the picture off the call while the voice needs all of the way, and puts it back. */
  private async rest(camera: Camera, sender: MediaSender): Promise<void> {
    const { budget, isConnected, changed, note } = this.options;
    const { track } = camera;
    if (budget.isResting) {
      camera.isResting = true;
      track.enabled = false;
      await replaceTrack(sender, null, '').catch(() => note('video-network-pause-unavailable'));
      return;
    }
    if (!camera.isResting || !isConnected()) return;
    try {
      await replaceTrack(sender, track, NO_PICTURE);
      if (!this.isCurrent(camera) || budget.isResting || !appVisible()) return await replaceTrack(sender, null, '');
      camera.isResting = false;
      track.enabled = true;
      changed();
    } catch {
      budget.retryLater();
      note('video-network-resume-unavailable');
    }
  }

  private write(step: () => Promise<void>): Promise<void> {
    return this.writes.run('', async () => {
      if (!this.options.isClosed()) await step();
    });
  }

  private report(state: CameraState, trouble?: string): void {
    this.state = state;
    this.options.report(state, this.facing, trouble);
    this.options.changed();
  }
}
