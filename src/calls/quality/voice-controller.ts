/*
 * Runs the loop that fits the outgoing voice bitrate to the measured connection. After the start,
 * connection statistics are read 3 seconds after the previous round has ended; they go to the
 * callbacks and to the budget, whose target is then written to the sender. The budget decides the
 * target, while `applied` holds what the sender last took, so the two may differ for a while.
 * Before `start` a selection changes only the budget and the report, and `close` ends the loop for
 * good.
 */
import { hasSameMembers } from '@/basics/same-members';
import type { MediaSender, PeerConnection, PeerStatistics } from '@/platform/peer-connection';
import type { VoiceQualityMode } from '../session/peer-session';
import { limitSender } from '../session/sender-limits';
import type { CallState } from '../state/call-state';
import { type AudioLinkSample, AudioLinkStats } from './audio-statistics';
import { LinkFeedback } from './link-feedback';
import type { VideoFeedbackSample } from './link-sample';
import { entriesOf } from './statistics';
import { type VideoLinkSample, VideoLinkStats } from './video-statistics';
import { QualityPolicy } from './voice-budget';

const SAMPLE_EVERY = 3000;
/** While no rate is in force. */
const HIGHEST_RATE = 64;
const NOT_APPLIED = 'Браузер не применил выбранный битрейт. Звонок продолжается с прежними параметрами.';

export type VoiceQualityReport = NonNullable<CallState['quality']>;

export type VoiceQualityOptions = {
  connection: Pick<PeerConnection, 'connectionState'>;
  sender: MediaSender;
  mode: VoiceQualityMode;
  /** Of the voice, in kbit/s. */
  fixed?: number | undefined;
  ceiling?: number | undefined;
  /** Called at once, and whenever anything of it has changed. */
  report(report: VoiceQualityReport): void;
  readStats(): Promise<PeerStatistics>;
  sample(sample: AudioLinkSample): void;
  videoSample(sample: VideoLinkSample | undefined): void;
  observeVideo(sample: VideoFeedbackSample, audioRate: number): void;
};

/** Keeps the own voice at what the way to the contact carries, and tells the others how that way is. */
export class VoiceQualityController {
  private readonly budget: QualityPolicy;
  private readonly feedback = new LinkFeedback();
  private readonly audio = new AudioLinkStats();
  private readonly video = new VideoLinkStats();
  private applied: number | undefined;
  private reported: VoiceQualityReport | undefined;
  /** Settles when all that is being applied has been. */
  private applying: Promise<void> = Promise.resolve();
  private timer: ReturnType<typeof setTimeout> | undefined;
  private hasStarted = false;
  private isClosed = false;

  constructor(private readonly options: VoiceQualityOptions) {
    const { mode, fixed, ceiling } = options;
    this.budget = new QualityPolicy(mode, fixed, ceiling);
    this.report();
  }

  select(mode: VoiceQualityMode, fixed?: number, ceiling?: number): void {
    this.budget.select(mode, fixed, ceiling);
    this.report();
    if (this.hasStarted) void this.apply();
  }

  /** Once both sides have agreed on the call. */
  start(): void {
    if (this.hasStarted || this.isClosed) return;
    this.hasStarted = true;
    void this.apply();
    this.schedule();
  }

  close(): void {
    this.isClosed = true;
    // This doesn't stop a reading that is under way, so `sample` and `schedule` look at `isClosed`
    // again after waiting.
    clearTimeout(this.timer);
  }

  private schedule(): void {
    // The next timer is set only once this sample is done, so slow statistics never lead to
    // overlapping readings.
    this.timer = setTimeout(async () => {
      await this.sample();
      if (!this.isClosed) this.schedule();
    }, SAMPLE_EVERY);
  }

  private async sample(): Promise<void> {
    const { options, budget } = this;
    // The higher of the two counts, in kbit/s: with a target of 24 and 48 still applied, the voice
    // may yet take 48.
    const audioRate = () => Math.max(budget.target, this.applied ?? HIGHEST_RATE);
    try {
      const entries = entriesOf(await options.readStats());
      if (this.isClosed) return;
      options.sample(this.audio.read(entries));
      const video = this.video.read(entries);
      options.videoSample(video);
      const { link, fresh, reset } = this.feedback.read(entries);
      // A connection that is being made has measured nothing yet.
      if (link.capacity === 0 && ['new', 'connecting'].includes(options.connection.connectionState)) {
        // Left at 0, it would be below 1500 times any target and cost the voice a step.
        link.capacity = undefined;
      }
      // Read before the budget sees the sample, which may move the target.
      const rate = audioRate();
      if (reset) {
        // Clears the run of healthy samples but keeps the target; the sample below may then count
        // as the first of a new run.
        budget.observe();
        options.observeVideo({ fresh: false }, rate);
      }
      budget.observe(link);
      const limitation = video?.qualityLimitationReason;
      options.observeVideo(
        { ...link, fresh: fresh || limitation !== undefined, encoderLimited: limitation && limitation === 'cpu' },
        rate,
      );
      // Needed even when the target hasn't moved: a limit that failed earlier is tried again here.
      await this.apply();
    } catch {
      if (this.isClosed) return;
      budget.observe();
      options.observeVideo({ fresh: false }, audioRate());
    }
  }

  private apply(): Promise<void> {
    // Writes to the sender run one after the other, and each reads the target only when its turn
    // comes, so the latest choice wins.
    this.applying = this.applying.then(() => this.applyTarget());
    return this.applying;
  }

  private async applyTarget(): Promise<void> {
    const { target } = this.budget;
    try {
      if (!this.isClosed && target !== this.applied) {
        // The budget counts in kbit/s, the sender in bits: 48 becomes 48000.
        await limitSender(this.options.sender, { maxBitrate: target * 1000 });
      }
      // Reached only if the sender didn't fail, so after a failure `applied` keeps the earlier
      // rate.
      this.applied = target;
      this.report();
    } catch {
      this.report(NOT_APPLIED);
    }
  }

  private report(error?: string): void {
    const { mode, target } = this.budget;
    const { applied } = this;
    const report = { mode, target, ...(applied !== undefined && { applied }), ...(error && { error }) };
    if (this.isClosed || hasSameMembers(report, this.reported)) return;
    this.reported = report;
    this.options.report(report);
  }
}
