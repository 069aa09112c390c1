import { getStringAsync, setImageAsync, setStringAsync } from 'expo-clipboard';
import { encodeBase64 } from '@/basics/base64';

export type Clipboard = {
  /** False when the system refuses. */
  setText(text: string): Promise<boolean>;
  /** Empty when there is no text, or the user doesn't allow to read it. */
  getText(): Promise<string>;
  /** A JPEG or PNG, which may still be on its way: Safari takes one only at once after a press. Fails when the system refuses. */
  setImage(bytes: Promise<Uint8Array>, mime: 'image/jpeg' | 'image/png'): Promise<void>;
};

export const clipboard: Clipboard = {
  setText: text => setStringAsync(text),
  getText: () => getStringAsync(),
  setImage: async bytes => setImageAsync(encodeBase64(await bytes)),
};
