/*
 * Restores a profile in two stages: a picked file is copied to the cache and inspected with its
 * password, then the inspected backup is offered for restoring. `inspected` decides which stage is
 * drawn. The jobs go through the `work` of the parent, which holds their progress and notices,
 * while the cached copy belongs to this component.
 */
import { useEffect, useState } from 'react';
import { type InspectedBackup, inspectBackupFile, restoreBackupFile, STAGED } from '@/account/backup/restore';
import { raceAbort } from '@/basics/abort';
import { t } from '@/core/i18n/language';
import { files } from '@/platform/files';
import { mediaPicker } from '@/platform/media-picker';
import { copyToCache } from '@/platform/new-cache-file';
import { restartApp } from '@/platform/restart-app';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { SecretField } from '../look/secret-field';
import type { BackupWork } from './use-backup-work';

/** Brings a profile back from a file. The copy of it here goes with this step. */
export function RestoreBackup({ work }: { work: BackupWork }) {
  const { isBusy, isDisabled } = work;
  const [password, setPassword] = useState('');
  // `uri` is that of the cached copy, not of the file the picker returned; `name` serves as the
  // button's label.
  const [picked, setPicked] = useState<{ uri: string; name: string }>();
  const [inspected, setInspected] = useState<InspectedBackup>();
  // The cleanup remembers the `picked` of its own render, so another choice removes the previous
  // copy and unmounting removes the last. A failed removal is ignored, since nothing here depends
  // on it.
  useEffect(() => () => void (picked && files.remove(picked.uri).catch(() => {})), [picked]);

  const pick = () =>
    work.run(async () => {
      // Without a file in the answer, the earlier pick and its password stay as they were.
      const [file] = await mediaPicker.pickFiles({ types: ['*/*'], several: false });
      if (!file) return;
      // The pick is stored only after the copying succeeded, so a failure leaves the previous one
      // in place. The password is emptied next because it was typed for another file.
      setPicked({ uri: await copyToCache(file.uri, file.name, files.borrow), name: file.name });
      setPassword('');
    });
  const inspect = ({ uri }: NonNullable<typeof picked>) =>
    work.runLong(
      watch => raceAbort(inspectBackupFile(uri, password, watch), watch.signal, ''),
      backup => {
        // From here the first stage is gone and restoring needs only `backup`, so the password
        // isn't kept.
        setInspected(backup);
        setPassword('');
      },
    );
  // `STAGED` is the share at which cancelling is withdrawn: below it `runLong` still offers to
  // stop, from it on the job runs to its end.
  const restore = (backup: InspectedBackup) =>
    work.runLong(
      async watch => {
        await restoreBackupFile(backup, watch);
        // The looks and sounds of the backup are read by a fresh start. Without one the profile is open all the same.
        await restartApp('A profile was restored').catch(() => {});
      },
      undefined,
      STAGED,
    );
  // Clearing `picked` is what removes the cached copy, through the cleanup of the effect above.
  const startAnew = () => {
    setPicked(undefined);
    setInspected(undefined);
    work.say('');
  };

  if (inspected) {
    const { name, contacts } = inspected.data;
    return (
      <>
        <SectionText style={g.body}>{t('Профиль «{0}». Контактов: {1}.', [name, contacts])}</SectionText>
        <SectionText style={g.small}>
          {t(
            'Восстановление доступно в пустом профиле. Существующие контакты и переписка не заменяются. После восстановления приложение перезапустится.',
          )}
        </SectionText>
        <SectionText style={g.small}>
          {t(
            'Личная переписка вернётся такой, какой была в день копии, — с сообщениями, которые с тех пор удалили у всех.',
          )}
        </SectionText>
        <Button compact disabled={isDisabled} onPress={() => restore(inspected)}>
          {t(isBusy ? 'Восстанавливаем…' : 'Восстановить профиль')}
        </Button>
        <Button compact secondary disabled={isDisabled} onPress={startAnew}>
          {t('Выбрать другой файл')}
        </Button>
      </>
    );
  }
  // The label of the last button tests `picked` as well as `isBusy`, because copying the first
  // file also counts as busy while there is nothing to inspect yet.
  return (
    <>
      <SectionText style={g.small}>
        {t('Выберите файл .roda и введите его пароль. Сначала проверим копию, затем предложим восстановление.')}
      </SectionText>
      <Button compact secondary disabled={isDisabled} onPress={pick}>
        {picked?.name ?? t('Выберите файл резервной копии.')}
      </Button>
      <SecretField
        label={t('Пароль для восстановления')}
        placeholder={t('Пароль копии')}
        value={password}
        onChange={setPassword}
        disabled={isDisabled}
      />
      <Button compact disabled={isDisabled || !picked || !password} onPress={() => picked && inspect(picked)}>
        {t(isBusy && picked ? 'Проверяем копию…' : 'Проверить копию')}
      </Button>
    </>
  );
}
