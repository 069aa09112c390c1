import { Directory, File } from 'expo-file-system';
import { namesOf } from './file-address';
import { files } from './files';

/** A folder outside of the app, which people have chosen in the phone's own picker. */
export type SavedFolder = {
  /** Copies a file of the app there, under its own name. Beside one of the same name it gets a number. */
  add(uri: string, mime: string): Promise<void>;
};

const PIECE = 2 ** 22;

/** Null when people choose none. */
export async function chooseFolder(): Promise<SavedFolder | null> {
  try {
    const folder = await Directory.pickDirectoryAsync();
    return {
      async add(uri, mime) {
        const name = namesOf(uri).at(-1)!;
        await fill(folder.createFile(name, typeOf(name) || mime), uri);
      },
    };
  } catch (error) {
    if (error instanceof Error && error.message.includes('cancelled by the user')) return null;
    throw error;
  }
}

/**
 * What the phone takes a file with this ending for. Of another type, as senders tell it, the file would get a second ending,
 * or its number behind the ending: then nothing opens it.
 */
function typeOf(name: string): string | null {
  const [ending = ''] = /\.[a-z\d]+$/i.exec(name) ?? [];
  return new File(`${files.cache}x${ending}`).type;
}

/** The library's own copy deletes what is there before it writes, and this file with it. */
async function fill(file: File, source: string): Promise<void> {
  try {
    let at = 0;
    for (let piece = await files.read(source, at, PIECE); piece.length; piece = await files.read(source, at, PIECE)) {
      // Not through one handle for all: Java closes that of another app's file whenever it tidies up.
      file.write(piece, { append: true });
      at += piece.length;
      await giveWay();
    }
  } catch (error) {
    // Half a photo would be taken for a saved one.
    file.delete();
    throw error;
  }
}

/** Not by a timer: once the app was left those stand still, and half a film would lie there, perhaps for good. */
const giveWay = () => new Promise<void>(resolve => requestIdleCallback(() => resolve()));
