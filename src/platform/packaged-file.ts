import { Asset } from 'expo-asset';

/** What `import sound from '…/sound.mp3'` gives: a file that is delivered with the app. */
export type PackagedFile = number | string;

/** An address by which the file can be played or handed to the phone's services; null when the device gives none. */
export async function localFile(file: PackagedFile): Promise<string | null> {
  return (await Asset.fromModule(file).downloadAsync()).localUri;
}
