import { chooseFolder } from '@/platform/saved-folder';
import { shareSheet } from '@/platform/share-sheet';
import type { SavingModule } from '../saving';

/** The system's sheet offers to save, too. What people choose there, nobody is told. */
async function offer(uri: string, _name: string, mimeType: string): Promise<boolean> {
  await shareSheet.shareFile(uri, { mimeType });
  return false;
}

export const savingStandIn: SavingModule = {
  /** Of other apps the sheet alone can be asked. */
  openFile: (uri, mimeType) => shareSheet.shareFile(uri, { mimeType }),
  saveFile: offer,
  saveGallery: offer,
  chooseFolder,
  /** The sheet that every phone has takes one file. */
  async shareFiles(uris, mimes, dialogTitle) {
    for (const [index, uri] of uris.entries()) {
      await shareSheet.shareFile(uri, { mimeType: mimes[index], dialogTitle });
    }
  },
};
