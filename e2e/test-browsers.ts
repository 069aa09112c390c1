import type { Browser, Page } from 'playwright-core';
import type { Environment } from 'vitest/runtime';

/** What the test files of one thread share, though each has modules of its own. */
type Shared = {
  browsers: Map<string, Browser>;
  /** Phones that tests have given back, by the browser, the server's address and what they were opened with. */
  idlePhones: Map<Browser, { kind: string; page: Page }[]>;
  /** All servers of the thread take the same one, if they can: browsers know scripts by their address. */
  port: number;
};

declare global {
  var shared: Shared;
}

export default {
  name: 'browsers',
  viteEnvironment: 'ssr',
  setup() {
    globalThis.shared = { browsers: new Map(), idlePhones: new Map(), port: 0 };
    return {
      async teardown() {
        for (const browser of shared.browsers.values()) await browser.close();
      },
    };
  },
} satisfies Environment;
