import { showAlert } from './alert-dialog';
import { clipboard } from './clipboard';
import { download } from './download';
import { files } from './files';
import type { ShareSheet } from './share-sheet';

// Desktop browsers have a share sheet at best for a few kinds of files: there a file is saved instead.
const onPhone = () => matchMedia('(pointer: coarse)').matches;

/** False when the browser has no sheet for this. Closing the sheet counts as done. */
async function shared(data: ShareData): Promise<boolean> {
  if (!onPhone() || !navigator.canShare?.(data)) return false;
  try {
    await navigator.share(data);
    return true;
  } catch (error) {
    return error instanceof DOMException && error.name === 'AbortError';
  }
}

/** One file or several; a browser without a sheet for them saves them. */
export async function shareContents(contents: File[], title?: string): Promise<void> {
  if (await shared({ files: contents, title })) return;
  for (const file of contents) download(file);
}

export const shareSheet: ShareSheet = {
  isReadLater: false,
  available: async () => true,
  async shareFile(uri, { mimeType = 'application/octet-stream', dialogTitle }) {
    const name = (await files.info(uri))?.name ?? 'file';
    await shareContents([new File([await files.read(uri)], name, { type: mimeType })], dialogTitle);
  },
  async shareText(text, copied, title = '') {
    if (await shared({ text, title })) return;
    showAlert((await clipboard.setText(text)) ? copied : title, text);
  },
  async shareReport(text, title, name) {
    if (!(await shared({ text, title }))) download(new File([text], name, { type: 'text/plain' }));
  },
};
