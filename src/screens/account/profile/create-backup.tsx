/*
 * Asks twice for a password, prepares an encrypted file with it, and then offers that file to the
 * share sheet. `prepared` decides which half is drawn: it is set once the long task ends and is
 * not unset here, so another password needs the step to be opened again. The `work` passed in runs
 * both tasks and shows their failures outside this component.
 */
import { useEffect, useState } from 'react';
import { type PreparedBackup, prepareSocialBackup } from '@/account/backup/prepare';
import { t } from '@/core/i18n/language';
import { shareSheet } from '@/platform/share-sheet';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { SecretField } from '../look/secret-field';
import type { BackupWork } from './use-backup-work';

/**
 * The hint and the placeholder spell this number out in their text, so they have to change along
 * with it.
 */
const SHORTEST_PASSWORD = 10;

type CreateBackupProps = {
  work: BackupWork;
  /** The file was handed over to the device. */
  onSaved: () => Promise<void>;
};

/** Saves the profile to a file with a password. The file here goes with this step. */
export function CreateBackup({ work, onSaved }: CreateBackupProps) {
  const { isBusy, isDisabled } = work;
  const [password, setPassword] = useState('');
  const [repeated, setRepeated] = useState('');
  const [prepared, setPrepared] = useState<PreparedBackup>();
  const [isHandedOver, setHandedOver] = useState(false);
  // The cleanup belongs to the file of its own render: it runs when the step is left or another
  // file takes its place. Before there is a file it does nothing.
  useEffect(() => () => void prepared?.cleanup(), [prepared]);

  const prepare = () => {
    // The button only asks for a repeated password that isn't empty, so a difference is noticed
    // here, before any work starts.
    if (password !== repeated) work.say('Пароли не совпадают.');
    else {
      // The second function receives the finished file; if preparing fails, the typed passwords
      // stay in the fields for another try.
      work.runLong(
        watch => prepareSocialBackup(password, watch),
        backup => {
          setPrepared(backup);
          // The file is ready and the passwords are no longer needed, so they leave the state.
          setPassword('');
          setRepeated('');
        },
      );
    }
  };
  const save = ({ uri }: PreparedBackup) =>
    work.run(async () => {
      const options = { mimeType: 'application/octet-stream', UTI: 'public.data', dialogTitle: 'Rivu' };
      // The order matters: only after the sheet has returned is the backup recorded, and only then
      // does the text about handing it over appear. A failure in either skips what follows, and
      // the button can be pressed again.
      await shareSheet.shareFile(uri, options);
      await onSaved();
      setHandedOver(true);
    });

  // `missing` maps a chat to its number of absent files; entries A with 2 and B with 1 are written
  // as “A (2), B (1)”.
  if (prepared) {
    return (
      <>
        <SectionText style={g.body}>
          {t('Файл зашифрован и готов. Сохраните его в «Файлы» или на другой носитель.')}
        </SectionText>
        {prepared.missing.size > 0 && (
          <SectionText accessibilityLiveRegion="polite" style={g.small}>
            {t(
              'В копии нет файлов, которые пропали с устройства или ещё не отправлены: {0}. Если чужие файлы нужны, попросите прислать их ещё раз.',
              [[...prepared.missing].map(([chat, files]) => `${chat} (${files})`).join(', ')],
            )}
          </SectionText>
        )}
        <Button compact disabled={isDisabled} onPress={() => save(prepared)}>
          {t('Сохранить копию…')}
        </Button>
        {isHandedOver && (
          <SectionText accessibilityLiveRegion="polite" style={g.small}>
            {t('Копия передана системе. Проверьте, что файл сохранился, прежде чем удалять данные или менять телефон.')}
          </SectionText>
        )}
      </>
    );
  }
  // Nine characters are too few and ten are enough. An empty field disables the button too, but
  // shows no hint.
  const isTooShort = password.length < SHORTEST_PASSWORD;
  return (
    <>
      <SecretField
        label={t('Пароль резервной копии')}
        placeholder={t('Пароль — от 10 символов')}
        value={password}
        onChange={setPassword}
        disabled={isDisabled}
      />
      <SecretField
        label={t('Повторите пароль')}
        placeholder={t('Повторите пароль')}
        value={repeated}
        onChange={setRepeated}
        disabled={isDisabled}
      />
      {isTooShort && password !== '' && <SectionText style={g.small}>{t('Пароль — от 10 символов')}</SectionText>}
      <Button compact disabled={isDisabled || isTooShort || !repeated} onPress={prepare}>
        {t(isBusy ? 'Готовим копию…' : 'Подготовить файл')}
      </Button>
    </>
  );
}
