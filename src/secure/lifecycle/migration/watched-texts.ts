type Read = (key: string) => Promise<string | null>;

/** Reads texts, and finds out later whether one of them has changed since. */
export class WatchedTexts {
  readonly #texts = new Map<string, string | null>();

  constructor(readonly source: Read) {}

  readonly read: Read = async key => {
    const text = await this.source(key);
    this.#texts.set(key, text);
    return text;
  };

  async requireUnchanged(failure: string): Promise<void> {
    for (const [key, text] of this.#texts) {
      if ((await this.source(key)) !== text) throw new Error(failure);
    }
  }
}
