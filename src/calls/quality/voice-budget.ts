import { QUALITY_AUDIO_LIMITS } from '@/net/api/records/quality-access';
import type { VoiceQualityMode } from '../session/peer-session';
import { isClear, isCongested, type LinkSample } from './link-sample';
import { qualityOptions } from './quality-choices';

const HEALTHY_SAMPLES = 6;
const UNKNOWN_CEILING = 48;

/** Chooses what the own voice may take, in kbit/s: a step less at once when the way is bad, one more after a good while. */
export class QualityPolicy {
  mode: VoiceQualityMode;
  target: number;
  private ceiling = 64;
  private fixed: number | undefined;
  private healthy = 0;

  constructor(mode: VoiceQualityMode, fixed?: number, ceiling?: number) {
    this.mode = mode;
    this.target = qualityOptions[mode].initial;
    this.select(mode, fixed, ceiling);
  }

  /** With `fixed` the rate stays what it is. */
  select(mode: VoiceQualityMode, fixed?: number, ceiling = 64): void {
    this.ceiling = QUALITY_AUDIO_LIMITS.includes(ceiling) ? ceiling : UNKNOWN_CEILING;
    const rate = fixed === undefined ? undefined : Math.min(fixed, this.ceiling);
    const next = rate === undefined ? mode : 'auto';
    const isSame = next === this.mode && rate === this.fixed;
    this.mode = next;
    this.fixed = rate;
    this.target = rate ?? Math.min(this.ceiling, isSame ? this.target : qualityOptions[next].initial);
    this.healthy = 0;
  }

  /** What the target moves on. */
  rates(): number[] {
    const allowed = qualityOptions[this.mode].rates.filter(rate => rate <= this.ceiling);
    const rates = allowed.length > 0 ? allowed : [this.ceiling];
    return this.target < rates[0]! ? [this.target, ...rates] : rates;
  }

  /** Without a sample nothing is known, and a good while begins anew. */
  observe(sample?: LinkSample): number {
    if (this.fixed !== undefined) return this.target;
    const { capacity } = sample ?? {};
    const isBad = sample && (isCongested(sample) || (capacity ?? Number.POSITIVE_INFINITY) < 1500 * this.target);
    const isHealthy = !isBad && sample && isClear(sample) && (capacity === undefined || capacity > 2000 * this.target);
    this.healthy = isHealthy ? this.healthy + 1 : 0;
    if (isBad) this.step(-1);
    if (this.healthy === HEALTHY_SAMPLES) {
      this.healthy = 0;
      this.step(1);
    }
    return this.target;
  }

  private step(by: number): void {
    const rates = this.rates();
    this.target = rates[rates.indexOf(this.target) + by] ?? this.target;
  }
}
