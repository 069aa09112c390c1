import { t } from '@/core/i18n/language';
import { files } from '@/platform/files';
import { shareSheet } from '@/platform/share-sheet';
import { nativeServerOrigin } from '../service/origin';
import { displayRecoveryKey } from './recovery-key';

const FOLDER = `${files.cache}rivu-recovery-export/`;

const DAY_MS = 86_400_000;
let removal: ReturnType<typeof setTimeout> | undefined;

/** Hands the key to the share sheet as a text file. Whoever takes it may read it long after the sheet has closed. */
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
  } catch (error) {
    await clearRecoveryExports();
    throw error;
  }
  removal = setTimeout(() => void clearRecoveryExports().catch(() => {}), DAY_MS);
}

/** Called at every start, too: by then nobody reads the file any more. */
export async function clearRecoveryExports(): Promise<void> {
  clearTimeout(removal);
  await files.remove(FOLDER);
}
