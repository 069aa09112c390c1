import type { VideoQualityMode } from '../session/peer-session';
import { callVideoCaptureProfile, LARGE_PICTURE_BITRATE } from '../session/sdp-profile';
import { isClear, isCongested, type VideoFeedbackSample, voiceReserve } from './link-sample';
import { videoQualityOptions } from './quality-choices';

/** How the own picture is sent: bits and frames a second, and by what its sides are divided. */
export type VideoBudgetTarget = { readonly bitrate: number; readonly framerate: number; readonly scale: number };

const LADDER: readonly VideoBudgetTarget[] = [
  { bitrate: 40_000, framerate: 6, scale: 3 },
  { bitrate: 80_000, framerate: 10, scale: 2 },
  { bitrate: 150_000, framerate: 12, scale: 2 },
  { bitrate: 250_000, framerate: 12, scale: 2 },
  { bitrate: 500_000, framerate: 24, scale: 1 },
  { bitrate: 900_000, framerate: 24, scale: 1 },
  { bitrate: 1_200_000, framerate: 24, scale: 1 },
  { bitrate: 1_800_000, framerate: 24, scale: 1 },
  { bitrate: 2_500_000, framerate: 24, scale: 1 },
];
const ORDINARY_CEILING = 900_000;
const HEALTHY_SAMPLES = 6;
const LIMITED_SAMPLES = 2;

const highestWithin = (bitrate: number) =>
  Math.max(
    0,
    LADDER.findLastIndex(rung => rung.bitrate <= bitrate),
  );
/** Where a call begins that may use it. */
const LARGE_PICTURE = highestWithin(LARGE_PICTURE_BITRATE);

/** Chooses how much the own picture may take: less at once when the way is bad, one rung more after a good while. */
export class VideoBudgetPolicy {
  private index = 5;
  private ceiling = 5;
  private hasBackedOff = false;
  private healthy = 0;
  private limited = 0;
  /** What was last heard of the processor. */
  private isEncoderLimited = false;

  get target(): VideoBudgetTarget {
    return LADDER[this.index]!;
  }

  get limit(): number {
    return LADDER[this.ceiling]!.bitrate;
  }

  /** `granted` in bit/s. `isNew`: the call has no connection yet. `isSettingsChange`: the user or the server decided anew. */
  select(
    mode: VideoQualityMode,
    granted: number = ORDINARY_CEILING,
    isNew = false,
    isSettingsChange = false,
  ): VideoBudgetTarget {
    const wasHeldDown =
      isSettingsChange && this.ceiling < LARGE_PICTURE && this.index === this.ceiling && !this.hasBackedOff;
    this.ceiling = highestWithin(Math.min(videoQualityOptions[mode].ceiling, granted));
    this.index = Math.min(this.index, this.ceiling);
    this.clearStreaks();
    if ((isNew || wasHeldDown) && this.ceiling >= LARGE_PICTURE) this.index = LARGE_PICTURE;
    return this.target;
  }

  /** `audioRate` is what the voice takes, in kbit/s. */
  observe(sample: VideoFeedbackSample | undefined, audioRate: number): VideoBudgetTarget {
    if (!sample?.fresh) {
      this.clearStreaks();
      return this.target;
    }
    const { capacity, encoderLimited } = sample;
    const usable = capacity === undefined ? Number.POSITIVE_INFINITY : 0.75 * capacity - voiceReserve(audioRate);
    const affordable = Math.min(this.ceiling, highestWithin(usable));
    const isHeldBack = this.isEncoderBound(encoderLimited) || isCongested(sample);
    if (isHeldBack || affordable < this.index) {
      this.hasBackedOff = true;
      this.index = Math.max(0, Math.min(affordable, isHeldBack ? this.index - 1 : this.index));
      this.healthy = 0;
      return this.target;
    }
    const next = Math.min(this.index + 1, this.ceiling);
    const hasRoom = capacity !== undefined && usable > 1.2 * LADDER[next]!.bitrate;
    this.healthy = isClear(sample) && hasRoom && !this.isEncoderLimited ? this.healthy + 1 : 0;
    if (this.healthy === HEALTHY_SAMPLES) {
      this.index = next;
      this.healthy = 0;
    }
    return this.target;
  }

  private isEncoderBound(isLimited: boolean | undefined): boolean {
    this.isEncoderLimited = isLimited ?? this.isEncoderLimited;
    this.limited = isLimited ? this.limited + 1 : 0;
    if (this.limited < LIMITED_SAMPLES) return false;
    this.limited = 0;
    return true;
  }

  private clearStreaks(): void {
    this.healthy = 0;
    this.limited = 0;
  }
}

type PictureSize = { width?: number | undefined; height?: number | undefined };

/**
 * The target with its divisor for the picture that the camera really gives. `captureCeiling`: the bits a second for which
 * the camera was opened, where it can't tell its size.
 */
export function videoBudgetForCapture(
  target: VideoBudgetTarget,
  settings: PictureSize | undefined,
  captureCeiling: number,
): VideoBudgetTarget {
  const { width, height } = settings ?? {};
  const captured = width && height ? { width, height } : callVideoCaptureProfile(captureCeiling);
  const [long, short] = [Math.max(captured.width, captured.height), Math.min(captured.width, captured.height)];
  const wanted = callVideoCaptureProfile(target.bitrate);
  return { ...target, scale: target.scale * Math.max(1, long / wanted.width, short / wanted.height) };
}
