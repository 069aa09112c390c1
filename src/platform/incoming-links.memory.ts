import { createListeners } from '@/basics/listeners';
import type { IncomingLinks } from './incoming-links';

const listeners = createListeners<[string]>();

/** The system of a test's phone: `first` is answered with what `opener` gives. */
export const incomingLinks: IncomingLinks & { opener: Promise<string | null>; open(link: string): void } = {
  opener: Promise.resolve(null),
  open: link => listeners.notify(link),
  async first(keep) {
    const link = await incomingLinks.opener;
    if (link) await keep(link);
  },
  watch: listener => listeners.add(listener),
  origin: () => undefined,
};
