import { chooseFolder } from '@/platform/saved-folder';
import { shareSheet } from '@/platform/share-sheet';
import type { SavingModule } from '../saving';

export const savingStandIn: SavingModule = {
  /** Of other apps the sheet alone can be asked. */
  openFile: (uri, mimeType) => shareSheet.shareFile(uri, { mimeType }),
  /** The sheet only leads to other apps: on the phone itself it saves nothing. */
  chooseFolder,
  /** The sheet that every phone has takes one file. */
  async shareFiles(uris, mimes, dialogTitle) {
    for (const [index, uri] of uris.entries()) {
      await shareSheet.shareFile(uri, { mimeType: mimes[index], dialogTitle });
    }
  },
};
