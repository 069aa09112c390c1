import { abortError } from '@/basics/abort';

const TERMINAL_TOKEN = 'RIVU_APP_MEDIA_V2_TERMINAL_V1:next:';

export const TERMINAL_REASONS = ['encode', 'source', 'codec', 'budget', 'segment', 'other'] as const;
export type TerminalReason = (typeof TERMINAL_REASONS)[number];

/** There will never be another segment: the transfer ends on the server, too. */
export class MediaV2TerminalProducerError extends Error {
  readonly token: string;
  constructor(reason: TerminalReason) {
    const token = TERMINAL_TOKEN + reason;
    super(token);
    this.name = 'MediaV2TerminalProducerError';
    this.token = token;
  }
}

/** One request of a receiver took too long. `inactivity`: nothing came any more. */
export class MediaV2ReceiveRequestTimeout extends Error {
  readonly inactivity: boolean;
  constructor(inactivity = false) {
    super('Истекло время ожидания загрузки видео.');
    this.name = 'MediaV2ReceiveRequestTimeout';
    this.inactivity = inactivity;
  }
}

/** The sender has sent nothing new for long. What came is kept, and the receiving goes on later. */
export class MediaV2ReceiveWaiting extends Error {
  /** How many segments the server had. */
  readonly segmentCount: number;
  constructor(segmentCount: number) {
    super('Ожидаем данные видео.');
    this.name = 'MediaV2ReceiveWaiting';
    this.segmentCount = segmentCount;
  }
}

/** Of a video, in either direction. */
export const TRANSFER_CANCELLED = 'Отправка отменена.';

export const transferCancelled = (): Error => abortError(TRANSFER_CANCELLED);
