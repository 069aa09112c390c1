import { SecureChatPreparingError } from './failures';

type Wait = {
  readonly done: Promise<void>;
  resolve(): void;
  reject(failure: unknown): void;
};

const MOST_WAITS = 16;
const LONGEST_WAIT_MS = 20_000;
/** Nobody tells of a device that comes online for the first time. */
const LOOK_AGAIN_MS = 2000;

/** Those who wait for a chat to become secure, by the key of its context. */
export class PreparationWaits {
  readonly #waits = new Map<string, Wait>();

  /** Joins those who wait for the chat. Only for the first one `look` runs, which tells whether the chat is secure by now. */
  join(key: string, look: () => Promise<boolean>): Promise<void> {
    const waiting = this.#waits.get(key);
    if (waiting) return waiting.done;
    if (this.#waits.size >= MOST_WAITS) return Promise.reject(new SecureChatPreparingError());
    const wait = this.#begin(key);
    this.#lookOn(key, wait, look).catch(wait.reject);
    return wait.done;
  }

  async #lookOn(key: string, wait: Wait, look: () => Promise<boolean>): Promise<void> {
    while (this.#waits.get(key) === wait) {
      if (await look()) wait.resolve();
      else await new Promise(resolve => setTimeout(resolve, LOOK_AGAIN_MS));
    }
  }

  #begin(key: string): Wait {
    let settle: Omit<Wait, 'done'> | undefined;
    const done = new Promise<void>((resolve, reject) => {
      const timer = setTimeout(() => end(() => reject(new SecureChatPreparingError())), LONGEST_WAIT_MS);
      const end = (tell: () => void) => {
        clearTimeout(timer);
        if (this.#waits.get(key)?.done === done) this.#waits.delete(key);
        tell();
      };
      settle = { resolve: () => end(resolve), reject: failure => end(() => reject(failure)) };
    });
    const wait = { done, ...settle! };
    this.#waits.set(key, wait);
    return wait;
  }

  settle(secure: readonly { readonly contextKey: string }[]): void {
    for (const { contextKey } of secure) this.#waits.get(contextKey)?.resolve();
  }

  end(failure: Error): void {
    for (const wait of [...this.#waits.values()]) wait.reject(failure);
  }
}
