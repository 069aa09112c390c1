import { fileNameFor } from '@/core/storage/cache/media-resource-loading';
import { files } from '@/platform/files';
import { shareSheet } from '@/platform/share-sheet';

/** Some apps read only when the message with the file is sent. */
const READING_MS = 3_600_000;

/**
 * Hands a file to the share sheet. No copy of it stays on the device, once the other app has had the time to read it. `check`
 * throws once the export is no longer wanted. The name of the folder tells a later start what a killed one has left there.
 */
export async function shareAdminFile(
  name: string,
  content: Uint8Array | string,
  mimeType = 'application/json',
  check: () => void = () => {},
): Promise<void> {
  check();
  const folder = `${files.cache}rivu-preview-${Date.now()}-${Math.random().toString(36).slice(2)}/`;
  const remove = () => files.remove(folder);
  try {
    await files.makeFolder(folder);
    if (!(await shareSheet.available())) throw new Error('Не удалось открыть меню отправки.');
    check();
    const file = folder + encodeURIComponent(exportedName(name));
    await files.write(file, content);
    check();
    await shareSheet.shareFile(file, { mimeType, dialogTitle: name });
  } catch (failure) {
    await remove();
    throw failure;
  }
  if (shareSheet.isReadLater) setTimeout(() => void remove().catch(() => {}), READING_MS);
  else await remove();
}

export function shareAdminJSON(name: string, value: unknown, check?: () => void): Promise<void> {
  return shareAdminFile(`${name}.json`, JSON.stringify(value, null, 2), 'application/json', check);
}

const LONGEST_NAME = 150;

/** Letters, digits and “._-” alone, and short enough for every disk. */
export function exportedName(name: string): string {
  const plain = name.replace(/[^\p{L}\p{N}._-]/gu, '_').slice(0, LONGEST_NAME);
  return ['', '.', '..'].includes(plain) ? 'export.json' : fileNameFor(plain);
}
