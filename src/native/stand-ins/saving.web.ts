import { download } from '@/platform/download';
import { neededContent } from '@/platform/file-content';
import { files } from '@/platform/files';
import { shareContents } from '@/platform/share-sheet.web';
import type { SavingModule } from '../saving';

async function save(uri: string, name: string, type: string): Promise<boolean> {
  download(new File([await neededContent(uri)], name, { type }));
  return true;
}

export const savingStandIn: SavingModule = {
  saveFile: save,
  saveGallery: save,
  async shareFiles(uris, mimes, title) {
    const contents = uris.map(async (uri, index) => {
      const name = (await files.info(uri))?.name ?? 'file';
      return new File([await neededContent(uri)], name, { type: mimes[index] });
    });
    await shareContents(await Promise.all(contents), title);
  },
};
