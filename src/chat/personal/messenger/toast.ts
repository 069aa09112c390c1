/** What the hub has to say in passing. Whoever changes that lets the screens know. */
export class Toast {
  private words = '';
  private count = 0;
  private writer: string | undefined;

  get text(): string {
    return this.words;
  }

  /** Rises with every text, also with one that is the same. */
  get revision(): number {
    return this.count;
  }

  /** The contact whose new message it announces. */
  get messagePeer(): string | undefined {
    return this.writer;
  }

  /** An empty text takes the last one away. */
  say(text: string, messagePeer?: string): void {
    this.words = text;
    this.writer = messagePeer;
    this.count++;
  }
}
