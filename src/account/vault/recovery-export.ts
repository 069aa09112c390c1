import { t } from '@/core/i18n/language';
import { files } from '@/platform/files';
import { shareSheet } from '@/platform/share-sheet';
import { nativeServerOrigin } from '../service/origin';
import { displayRecoveryKey } from './recovery-key';

const FOLDER = `${files.cache}rivu-recovery-export/`;

/** Hands the key to the share sheet as a text file, which is gone when the sheet has closed. */
export async function exportRecoveryKey(login: string, key: string): Promise<void> {
  if (!(await shareSheet.available())) throw new Error(t('Меню отправки недоступно на этом устройстве.'));
  const lines = [
    t('Ключ восстановления «RUVI»'),
    nativeServerOrigin(),
    login,
    displayRecoveryKey(key),
    '',
    t('Храните этот файл отдельно от почты и никому не передавайте ключ.'),
  ];
  const file = `${FOLDER}rivu-recovery-key.txt`;
  await clearRecoveryExports();
  try {
    await files.write(file, lines.join('\n'));
    await shareSheet.shareFile(file, {
      mimeType: 'text/plain',
      UTI: 'public.plain-text',
      dialogTitle: t('Сохранить или отправить ключ'),
    });
  } finally {
    await clearRecoveryExports();
  }
}

/** An export that was cut off leaves the key on the disk: every start of the app clears it away. */
export async function clearRecoveryExports(): Promise<void> {
  await files.remove(FOLDER);
}
