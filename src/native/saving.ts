import { findNativeModule } from './find-module';
import { savingStandIn } from './stand-ins/saving';

/** Saves copies outside of the app. False when nothing was saved, or nobody can tell. */
export type SavingModule = {
  saveFile(uri: string, name: string, mime: string): Promise<boolean>;
  /** For photos and videos. */
  saveGallery(uri: string, name: string, mime: string): Promise<boolean | undefined>;
};

export function savingModule(): SavingModule {
  return findNativeModule<SavingModule>('ZidaZiver') ?? savingStandIn;
}
