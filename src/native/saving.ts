import type { SavedFolder } from '@/platform/saved-folder';
import { findNativeModule } from './find-module';
import { savingStandIn } from './stand-ins/saving';

/** Takes copies out of the app. */
export type SavingModule = {
  /** Lets another app show a file. Fails where none can. */
  openFile(uri: string, mime: string): Promise<void>;
  /** Opens the system's sheet for several files at once; each has its type at the same place. */
  shareFiles(uris: string[], mimes: string[], title: string): Promise<void>;
} & (
  | {
      /** False when nothing was saved, or nobody can tell. */
      saveFile(uri: string, name: string, mime: string): Promise<boolean>;
      /** The same for photos and videos. */
      saveGallery(uri: string, name: string, mime: string): Promise<boolean | undefined>;
    }
  /** Where people are asked each time: the folder for all files that are saved together, or null when they choose none. */
  | { chooseFolder(): Promise<SavedFolder | null> }
);

export function savingModule(): SavingModule {
  return findNativeModule<SavingModule>('ZidaZiver') ?? savingStandIn;
}
