import type { Identity } from '@/core/crypto/identity';
import { fileSize } from '@/core/formats/attachment';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { t } from '@/core/i18n/language';
import { socialBackupLimit } from './archive-format';
import { attachmentKeys } from './profile-records';
import { streamedVideos } from './streamed-videos';

/** How much all files of a backup may hold together: as base64 they take a third more. */
export const MOST_FILE_BYTES = (socialBackupLimit / 4) * 3;

/** Fails when the files of the profile are too many for a backup. It reads none of them: nobody should wait for that. */
export async function assertFilesFit(identity: Identity): Promise<void> {
  const { parts, marks } = await attachmentKeys(identity);
  // The last part of a file may be short: the first one counts for it.
  const whole = parts.filter(key => /:part:[1-9]\d*$/.test(key));
  const bytes = (await streamedVideos(marks)).reduce((sum, video) => sum + video.bytes, whole.length * FILE_PART_BYTES);
  if (bytes > MOST_FILE_BYTES) throw tooManyFiles(bytes);
}

export function tooManyFiles(bytes: number): Error {
  return new Error(
    t(
      'Файлы чатов занимают {0}, а в копию их поместится {1}. Удалите ненужные: в карточке контакта или в настройках общего чата откройте «Файлы в переписке».',
      [fileSize(bytes), fileSize(MOST_FILE_BYTES)],
    ),
  );
}
