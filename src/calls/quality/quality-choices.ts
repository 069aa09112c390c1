import { isOneOf } from '@/basics/record-checks';
import type { VideoQualityMode, VoiceQualityMode } from '../session/peer-session';

type VideoOption = {
  readonly title: string;
  /** {0} is the ceiling in kbit/s. */
  readonly detail: string;
  /** In bit/s. */
  readonly ceiling: number;
};

/** How good the picture of a call may be, in the order in which it is offered. */
export const videoQualityOptions: { readonly [mode in VideoQualityMode]: VideoOption } = {
  auto: { title: 'Автоматический', detail: 'До {0} кбит/с · адаптация к соединению', ceiling: 2_500_000 },
  economy: { title: 'Экономный', detail: 'До {0} кбит/с · меньше трафика', ceiling: 250_000 },
  standard: { title: 'Стандартный', detail: 'До {0} кбит/с · баланс качества и трафика', ceiling: 500_000 },
};
export const VIDEO_QUALITY_MODES = Object.keys(videoQualityOptions) as VideoQualityMode[];

type VoiceOption = {
  readonly title: string;
  /** In kbit/s: the voice moves over these, and begins with `initial`. */
  readonly rates: readonly number[];
  readonly initial: number;
};

/** The same of the voice. */
export const qualityOptions: { readonly [mode in VoiceQualityMode]: VoiceOption } = {
  excellent: { title: 'Отличный', rates: [64], initial: 64 },
  'very-good': { title: 'Очень хороший', rates: [48, 56, 64], initial: 56 },
  good: { title: 'Хороший', rates: [32, 40, 48], initial: 40 },
  balanced: { title: 'Сбалансированный', rates: [24, 32], initial: 32 },
  auto: { title: 'Автоматический', rates: [24, 32, 40, 48, 56, 64], initial: 48 },
};
export const QUALITY_MODES = Object.keys(qualityOptions) as VoiceQualityMode[];

export const isVideoQualityMode = (value: unknown): value is VideoQualityMode => isOneOf(value, VIDEO_QUALITY_MODES);
export const isQualityMode = (value: unknown): value is VoiceQualityMode => isOneOf(value, QUALITY_MODES);
