import type { AudioRoute } from '@/native/android-runtime';
import type { MediaTrack } from '@/platform/media-stream';
import type { MediaSender, PeerConnection } from '@/platform/peer-connection';
import { appVisible, callEnvironment } from '../devices/call-environment';
import type { VideoFeedbackSample } from '../quality/link-sample';
import { CallCamera } from './camera';
import { ContactSound, ContactVideo } from './contact-media';
import { CallMicrophone } from './microphone';
import type { PeerSessionCallbacks, VideoStreams } from './peer-session';
import { PictureBudget } from './picture-budget';

type Events = Omit<PeerSessionCallbacks, 'ice' | 'refreshIce'>;
/** Calls one of the callbacks, while the session is open. */
export type Tell = <Name extends keyof Events>(name: Name, ...values: Parameters<Events[Name]>) => void;

type Options = {
  tell: Tell;
  isClosed(): boolean;
  isConnected(): boolean;
  /** For the report on how the call went. */
  note(state: string): void;
};

/** What is heard and seen in a call, on both sides, and what becomes of it when the app goes out of sight. */
export class CallMedia {
  readonly microphone: CallMicrophone;
  readonly camera: CallCamera;
  readonly sound: ContactSound;
  readonly budget: PictureBudget;
  private readonly contactVideo: ContactVideo;
  private isVideo = false;
  private route: AudioRoute = 'receiver';
  private isCaptured = false;
  private wasHidden = false;
  private isWaking = false;
  private unwatch = () => {};
  private captured = () => {};

  constructor(private readonly options: Options) {
    const { tell, isClosed, isConnected, note } = options;
    const changed = () => tell('videoChanged');
    const captureReady = new Promise<void>(resolve => {
      this.captured = resolve;
    });
    this.microphone = new CallMicrophone({
      route: () => this.route,
      isClosed,
      report: state => tell('microphone', state),
    });
    this.sound = new ContactSound({ captureReady, isClosed, blocked: isBlocked => tell('audioBlocked', isBlocked) });
    this.contactVideo = new ContactVideo(changed);
    this.budget = new PictureBudget(status => tell('videoAdaptation', status));
    this.camera = new CallCamera({
      budget: this.budget,
      isClosed,
      isConnected,
      report: (...camera) => tell('camera', ...camera),
      changed,
      note,
    });
  }

  get streams(): VideoStreams {
    return { local: this.camera.stream, remote: this.contactVideo.stream };
  }

  prepare(isVideo: boolean, route: AudioRoute): void {
    this.isVideo = isVideo;
    this.route = route;
    this.sound.prepare(route);
    this.unwatch = callEnvironment({
      visible: () => this.comeBack(),
      background: isHidden => this.follow(isHidden),
      awake: isAwake => this.options.tell('awake', isAwake),
    });
  }

  /** Opens the microphone, after which the contact may be heard. */
  async capture(connection: PeerConnection): Promise<MediaSender> {
    const sender = await this.microphone.start(connection);
    this.isCaptured = true;
    this.captured();
    return sender;
  }

  /** Something comes from the contact. */
  receive(track: MediaTrack): void {
    if (track.kind === 'audio') this.sound.play(track);
    else if (this.isVideo) this.contactVideo.show(track);
    else track.stop();
  }

  /** Brings the own picture in line with how the way to the contact is. */
  observe(sample: VideoFeedbackSample, audioRate: number): void {
    const { camera, options } = this;
    if (!this.isVideo || options.isClosed()) return;
    this.budget.observe(sample, audioRate, options.isConnected() && appVisible() && camera.isOn);
    void camera.adapt();
  }

  close(): void {
    this.unwatch();
    this.camera.close();
    this.contactVideo.close();
    this.microphone.close();
    this.sound.close();
    this.captured();
  }

  private follow(isHidden: boolean): void {
    if (isHidden) {
      this.wasHidden = true;
      this.camera.pause();
    }
    this.options.tell('background', isHidden);
  }

  /** While it was out of sight the system may have taken away both the microphone and the sound. */
  private comeBack(): void {
    const { microphone, sound, camera } = this;
    if (!this.isCaptured || this.options.isClosed()) return;
    void camera.tryFirst();
    if (this.isWaking) return;
    if (!this.wasHidden) {
      microphone.check(true);
      sound.check().catch(() => {});
      return;
    }
    this.wasHidden = false;
    this.isWaking = true;
    const recovery = microphone.recover().catch(() => {});
    void Promise.allSettled([recovery, sound.recover(recovery)]).then(() => {
      this.isWaking = false;
    });
  }
}
