import { bytesToHex } from '@noble/ciphers/utils.js';
import { clearSharedPayloads, getSharedPayloads } from 'expo-sharing';
import { Linking } from 'react-native';
import { copyShared, isForeignFile, sharedName } from './copy-shared';
import { randomBytes } from './random';

/** Its files are copies in the cache folder: whoever takes the share deletes them. */
export type SharedContent = {
  /** The same when one is handed over again because the app was killed meanwhile. */
  id: string;
  texts: string[];
  files: { uri: string; name: string; mime: string; size: number }[];
};

/**
 * What other apps share into this one. Nobody vouches for it, not even for the name of a file, and any app can send it:
 * show it before anything is sent on.
 */
export type IncomingShares = {
  /**
   * Hands the oldest share that waits to `keep`, also one that opened the app. It waits no longer once that has resolved.
   * False when there is none.
   */
  take(keep: (content: SharedContent) => Promise<void>): Promise<boolean>;
  /** Calls `listener` when a share may be waiting. */
  watch(listener: () => void): () => void;
};

function nextPayloads() {
  try {
    return getSharedPayloads();
  } finally {
    // One that can't be read would stand before all later ones.
    clearSharedPayloads();
  }
}

export const incomingShares: IncomingShares = {
  async take(keep) {
    const payloads = nextPayloads();
    if (payloads.length === 0) return false;
    await keep(await readContent(payloads));
    return true;
  },
  watch(listener) {
    const subscription = Linking.addEventListener('url', ({ url }) => {
      if (url.endsWith('://expo-sharing')) listener();
    });
    return () => subscription.remove();
  },
};

async function readContent(payloads: ReturnType<typeof getSharedPayloads>): Promise<SharedContent> {
  // The library could also load what is shared. It would open each address on the Internet, and write each file under
  // the name that the other app gives it, "../" included.
  // A file that holds text is called a text, too.
  const isText = ({ shareType, value }: (typeof payloads)[number]) =>
    (shareType === 'text' || shareType === 'url') && !/^content:\/\/\S+$/.test(value);
  const files = payloads
    .filter(payload => !isText(payload) && isForeignFile(payload.value))
    .map(({ value, mimeType = 'application/octet-stream' }) => ({
      source: value,
      name: sharedName(value, mimeType),
      mime: mimeType,
    }));
  return {
    id: bytesToHex(randomBytes(16)),
    texts: payloads.filter(isText).map(({ value }) => value),
    files: await copyShared(files),
  };
}
