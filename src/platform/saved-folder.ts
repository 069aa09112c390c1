import { Directory, type File } from 'expo-file-system';
import { files } from './files';

/** A folder outside of the app, which people have chosen in the phone's own picker. */
export type SavedFolder = {
  /** Copies a file of the app there. Beside one of the same name it gets a number. */
  add(uri: string, name: string, mime: string): Promise<void>;
};

const PIECE = 2 ** 22;

/** Null when people choose none. */
export async function chooseFolder(): Promise<SavedFolder | null> {
  try {
    const folder = await Directory.pickDirectoryAsync();
    return { add: (uri, name, mime) => fill(folder.createFile(name, mime), uri) };
  } catch (error) {
    if (error instanceof Error && error.message.includes('cancelled by the user')) return null;
    throw error;
  }
}

/** The library's own copy deletes what is there before it writes, and this file with it. */
async function fill(file: File, source: string): Promise<void> {
  try {
    let at = 0;
    for (let piece = await files.read(source, at, PIECE); piece.length; piece = await files.read(source, at, PIECE)) {
      // Not through one handle for all: Java closes that of another app's file whenever it tidies up.
      file.write(piece, { append: true });
      at += piece.length;
    }
  } catch (error) {
    // Half a photo would be taken for a saved one.
    file.delete();
    throw error;
  }
}
