import { createListeners } from '@/basics/listeners';
import { MESSAGE_TEXT_LIMIT } from '@/core/formats/message-limits';

/** The same may be written twice: each is an entry of its own. */
export type Words = readonly { readonly text: string }[];

const without = (gone: Words, words: Words): Words => words.filter(each => !gone.includes(each));

/** Words that were written beside a chat, and wait for its composer. */
export class WaitingWords {
  private words: Words = [];
  /** The first of them, which the composer has: they stay here until its text is stored. */
  private taken: Words = [];
  /** Those that still have their place, by what holds them. */
  private readonly held = new Map<object, string>();
  private readonly left = createListeners();
  /** Those that an earlier run of the app has stored are among them. */
  hasStored = false;

  /** Calls `listener` when words are left here. */
  readonly watch = this.left.add;

  addStored(texts: readonly string[]): void {
    if (!this.hasStored) {
      const earlier = texts.map(text => ({ text }));
      this.words = [...this.taken, ...earlier, ...without(this.taken, this.words)];
    }
    this.hasStored = true;
  }

  /** All that the next run has to find, when the composer's text is stored with those that it had `taken`. */
  toStore(taken: Words = []): readonly string[] {
    return [...without(taken, this.words).map(({ text }) => text), ...this.held.values()];
  }

  /** What the composer has now: once its text is stored, `settle` lets them go. */
  takenNow(): Words {
    return this.taken;
  }

  settle(taken: Words): void {
    this.words = without(taken, this.words);
    this.taken = without(taken, this.taken);
  }

  /** Whether any are still here: whoever hears of them may have taken them at once. */
  leave(text: string): boolean {
    this.words = [...this.words, { text }];
    this.left.notify();
    return this.words.length > this.taken.length;
  }

  /** Gives back what lets them go, and says whether they were still held. */
  hold(text: string): () => boolean {
    const place = {};
    this.held.set(place, text);
    return () => this.held.delete(place);
  }

  /** With the text of a composer only those that have room below it: the others wait on. */
  take(text?: string): readonly string[] {
    let length = text?.length ?? 0;
    const words = without(this.taken, this.words).filter(each => {
      const isFirst = !length;
      length += each.text.length + 1;
      return text === undefined || isFirst || length <= MESSAGE_TEXT_LIMIT;
    });
    this.taken = [...this.taken, ...words];
    return words.map(each => each.text);
  }

  forgetAll(): void {
    this.words = [];
    this.taken = [];
    this.held.clear();
    this.hasStored = false;
  }
}
