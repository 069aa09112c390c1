import { chooseFolder } from '@/platform/saved-folder';
import { shareSheet } from '@/platform/share-sheet';
import type { SavingModule } from '../saving';

/** The system's sheet only leads to other apps: on the phone itself it saves nothing. */
async function save(uri: string, _name: string, mime: string): Promise<boolean> {
  const folder = await chooseFolder();
  await folder?.add(uri, mime);
  return folder !== null;
}

export const savingStandIn: SavingModule = {
  /** Of other apps the sheet alone can be asked. */
  openFile: (uri, mimeType) => shareSheet.shareFile(uri, { mimeType }),
  saveFile: save,
  saveGallery: save,
  chooseFolder,
  /** The sheet that every phone has takes one file. */
  async shareFiles(uris, mimes, dialogTitle) {
    for (const [index, uri] of uris.entries()) {
      await shareSheet.shareFile(uri, { mimeType: mimes[index], dialogTitle });
    }
  },
};
