import { Linking } from 'react-native';

/** The links that lead into this app. */
export type IncomingLinks = {
  /** The one that opened it, or null. */
  first(): Promise<string | null>;
  /** Those that reach it while it runs. */
  watch(listener: (link: string) => void): () => void;
  /** Where the app is served, when it runs as a page. */
  origin(): string | undefined;
};

export const incomingLinks: IncomingLinks = {
  first: () => Linking.getInitialURL(),
  watch(listener) {
    const subscription = Linking.addEventListener('url', ({ url }) => listener(url));
    return () => subscription.remove();
  },
  origin: () => undefined,
};
