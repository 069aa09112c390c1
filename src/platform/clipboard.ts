import { getStringAsync, setImageAsync, setStringAsync } from 'expo-clipboard';

export type Clipboard = {
  /** False when the system refuses. */
  setText(text: string): Promise<boolean>;
  /** Empty when there is no text, or the user doesn't allow to read it. */
  getText(): Promise<string>;
  /** A JPEG or PNG. Fails when the system refuses. */
  setImage(bytes: Uint8Array, mime: 'image/jpeg' | 'image/png'): Promise<void>;
};

const SLICE = 8190;

export const clipboard: Clipboard = {
  setText: text => setStringAsync(text),
  getText: () => getStringAsync(),
  async setImage(bytes) {
    const slices: string[] = [];
    for (let start = 0; start < bytes.length; start += SLICE) {
      slices.push(btoa(String.fromCharCode(...bytes.subarray(start, start + SLICE))));
    }
    await setImageAsync(slices.join(''));
  },
};
