import type { VideoFeedbackSample } from '../quality/link-sample';
import { TogetherVideoPolicy, type TogetherVideoStatus } from '../quality/together-video';
import { VideoBudgetPolicy, type VideoBudgetTarget, videoBudgetForCapture } from '../quality/video-budget';
import type { VideoQualityMode } from './peer-session';

/** While what the two do together comes first. */
const SMALL_BITRATES = { audio: 40_000, recovering: 80_000 } as const;
const SMALL_FRAMERATE = 10;
const SMALL_SCALE = 3;

/** How much of the own picture is sent, by the way to the contact, the settings and what the two do together. */
export class PictureBudget {
  private readonly video = new VideoBudgetPolicy();
  private readonly together = new TogetherVideoPolicy();
  private reported: TogetherVideoStatus['mode'] | undefined;

  constructor(private readonly report: (status: TogetherVideoStatus | undefined) => void) {}

  /** The most it may take, in bit/s. */
  get ceiling(): number {
    return this.video.limit;
  }

  /** The picture rests, so that the voice gets through. */
  get isResting(): boolean {
    return this.mode === 'audio';
  }

  /** Nothing of the picture is given up for something else. */
  get isWhole(): boolean {
    return this.mode === 'video';
  }

  /** `settings` and `captureCeiling` are those of the camera that runs. */
  target(settings: { width?: number; height?: number } | undefined, captureCeiling: number): VideoBudgetTarget {
    const { mode } = this;
    let { target } = this.video;
    if (mode !== 'video') {
      target = {
        bitrate: Math.min(target.bitrate, SMALL_BITRATES[mode]),
        framerate: Math.min(target.framerate, SMALL_FRAMERATE),
        scale: Math.max(target.scale, SMALL_SCALE),
      };
    }
    return videoBudgetForCapture(target, settings, captureCeiling);
  }

  /** `isNew`: there is no connection yet. */
  select(mode: VideoQualityMode, ceiling: number | undefined, isNew: boolean): void {
    this.video.select(mode, ceiling, isNew, true);
  }

  followTogether(isEnabled: boolean): void {
    this.together.select(isEnabled);
    this.reportMode();
  }

  /** `isEligible`: whether a picture could be sent at all. */
  observe(sample: VideoFeedbackSample, audioRate: number, isEligible: boolean): void {
    this.video.observe(sample, audioRate);
    this.together.observe(sample, audioRate, Date.now(), isEligible);
    this.reportMode();
  }

  /** What was measured so far no longer tells anything. */
  reset(): void {
    this.together.reset();
  }

  /** The picture could not be taken up again. */
  retryLater(): void {
    this.together.retryLater(Date.now());
    this.reportMode();
  }

  private get mode(): TogetherVideoStatus['mode'] {
    return this.together.status?.mode ?? 'video';
  }

  private reportMode(): void {
    const { status } = this.together;
    if (status?.mode === this.reported) return;
    this.reported = status?.mode;
    this.report(status);
  }
}
