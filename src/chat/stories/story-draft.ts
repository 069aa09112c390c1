import type { PreparedAttachment } from '../media/prepare/attachment';

/** A photo or video that is being made ready. */
export type StoryPreparation = {
  readonly key: string;
  abort(): void;
  /** Nothing when it was aborted, or has failed. */
  readonly result: Promise<PreparedAttachment | undefined>;
};

/** Makes ready what the user still looks at, so that it can leave at once. One at a time. */
export class StoryDraftPreparation {
  private current: StoryPreparation | undefined;

  /** `key` names the file and how it is compressed: the same again changes nothing. */
  warm(key: string, prepare: (signal: AbortSignal) => Promise<PreparedAttachment>): void {
    if (this.current?.key === key) return;
    this.clear();
    const control = new AbortController();
    const { signal } = control;
    const result = Promise.resolve()
      .then(() => (signal.aborted ? undefined : prepare(signal)))
      .then(prepared => (signal.aborted ? undefined : prepared))
      .catch(() => undefined);
    this.current = { key, result, abort: () => control.abort() };
  }

  /** Hands it over: from now on it is the caller's to abort. */
  claim(key: string): StoryPreparation | undefined {
    if (this.current?.key !== key) return undefined;
    const claimed = this.current;
    this.current = undefined;
    return claimed;
  }

  clear(): void {
    this.current?.abort();
    this.current = undefined;
  }
}
