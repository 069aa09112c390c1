import { isAbortError } from '@/basics/abort';
import { isFromHomeIcon } from '@/platform/apple-phone.web';
import { download } from '@/platform/download';
import { neededContent } from '@/platform/file-content';
import { files } from '@/platform/files';
import { shareSheet } from '@/platform/share-sheet';
import { shareContents } from '@/platform/share-sheet.web';
import type { SavingModule } from '../saving';

async function save(uri: string, name: string, type: string): Promise<boolean> {
  const file = new File([await neededContent(uri)], name, { type });
  if (isFromHomeIcon()) return saveFromSheet(file);
  download(file);
  return true;
}

/** An app without the browser's buttons would show a download in its own place, with no way back. */
function saveFromSheet(file: File): Promise<boolean> {
  return navigator.share({ files: [file] }).then(
    () => true,
    error => {
      if (isAbortError(error)) return false;
      throw error;
    },
  );
}

export const savingStandIn = {
  openFile: (uri, mimeType) => shareSheet.shareFile(uri, { mimeType }),
  saveFile: save,
  saveGallery: save,
  async shareFiles(uris, mimes, title) {
    const contents = uris.map(async (uri, index) => {
      const name = (await files.info(uri))?.name ?? 'file';
      return new File([await neededContent(uri)], name, { type: mimes[index] });
    });
    await shareContents(await Promise.all(contents), title);
  },
} satisfies SavingModule;
