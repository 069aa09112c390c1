import { download } from '@/platform/download';
import { neededContent } from '@/platform/file-content';
import type { SavingModule } from '../saving';

async function save(uri: string, name: string, type: string): Promise<boolean> {
  download(new File([await neededContent(uri)], name, { type }));
  return true;
}

export const savingStandIn: SavingModule = { saveFile: save, saveGallery: save };
