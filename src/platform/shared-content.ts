import { clearSharedPayloads, getSharedPayloads } from 'expo-sharing';
import { Linking } from 'react-native';
import { copyShared, sharedName } from './copy-shared';

/** Its files are copies in the cache folder: whoever takes the share deletes them. */
export type SharedContent = {
  texts: string[];
  files: { uri: string; name: string; mime: string; size: number }[];
};

/**
 * What other apps share into this one. Nobody vouches for it, not even for the name of a file, and any app can send it:
 * show it before anything is sent on.
 */
export type IncomingShares = {
  /** The oldest share that waits, also one that opened the app. */
  take(): Promise<SharedContent | null>;
  /** Calls `listener` when a share may be waiting. */
  watch(listener: () => void): () => void;
};

const OWN_PROVIDERS = /^content:\/\/([^/]*@)?app\.rivu\.android/i;

export const incomingShares: IncomingShares = {
  async take() {
    // The library could also load what is shared. It would open each address on the Internet, and write each file under
    // the name that the other app gives it, "../" included.
    const payloads = getSharedPayloads();
    clearSharedPayloads();
    if (payloads.length === 0) return null;
    const isText = ({ shareType }: (typeof payloads)[number]) => shareType === 'text' || shareType === 'url';
    const files = payloads
      .filter(payload => !isText(payload))
      // Another app must not have this one send its own files.
      .filter(({ value }) => value.startsWith('content:') && !OWN_PROVIDERS.test(value))
      .map(({ value, mimeType = 'application/octet-stream' }) => ({
        source: value,
        name: sharedName(value, mimeType),
        mime: mimeType,
      }));
    return { texts: payloads.filter(isText).map(({ value }) => value), files: await copyShared(files) };
  },
  watch(listener) {
    const subscription = Linking.addEventListener('url', ({ url }) => {
      if (url.endsWith('://expo-sharing')) listener();
    });
    return () => subscription.remove();
  },
};
