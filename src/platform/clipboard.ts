import { getStringAsync, setImageAsync, setStringAsync } from 'expo-clipboard';
import { encodeBase64 } from '@/basics/base64';

export type Clipboard = {
  /** False when the system refuses. */
  setText(text: string): Promise<boolean>;
  /** Empty when there is no text, or the user doesn't allow to read it. */
  getText(): Promise<string>;
  /** A JPEG or PNG. Fails when the system refuses. */
  setImage(bytes: Uint8Array, mime: 'image/jpeg' | 'image/png'): Promise<void>;
};

export const clipboard: Clipboard = {
  setText: text => setStringAsync(text),
  getText: () => getStringAsync(),
  setImage: bytes => setImageAsync(encodeBase64(bytes)),
};
