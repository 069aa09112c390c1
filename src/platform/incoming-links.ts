import { Linking } from 'react-native';

/** The links that lead into this app. */
export type IncomingLinks = {
  /** Hands the one that opened it to `keep`, if there is one. */
  first(keep: (link: string) => Promise<void>): Promise<void>;
  /** Those that reach it while it runs. */
  watch(listener: (link: string) => void): () => void;
  /** Where the app is served, when it runs as a page. */
  origin(): string | undefined;
};

export const incomingLinks: IncomingLinks = {
  async first(keep) {
    const link = await Linking.getInitialURL();
    if (link) await keep(link);
  },
  watch(listener) {
    const subscription = Linking.addEventListener('url', ({ url }) => listener(url));
    return () => subscription.remove();
  },
  origin: () => undefined,
};
