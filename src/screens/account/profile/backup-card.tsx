import { useEffect } from 'react';
import { StyleSheet, View } from 'react-native';
import { dateAndTime } from '@/core/i18n/date-writer';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useBackRequest } from '@/ui/kit/windows/back-request';
import { colors } from '@/ui/theme/themed-styles';
import { RevealedNotice } from '../look/notices';
import { SecretField } from '../look/secret-field';
import { type BackupProgress, type ProfileBackupState, useProfileBackup } from './use-profile-backup';

const SHORTEST_PASSWORD = 10;

type ProfileBackupProps = {
  restoreOnly?: boolean;
  /** Told whether the device is being changed: nobody may leave then. */
  onHeld?: (isHeld: boolean) => void;
};

/** Saves the whole profile to a file, and brings one back. With `restoreOnly` for somebody who has no profile here yet. */
export function ProfileBackup({ restoreOnly = false, onHeld }: ProfileBackupProps) {
  const backup = useProfileBackup(restoreOnly);
  const { step, created, isOnCall, isDisabled, progress, notice } = backup;
  const canLeave = !restoreOnly && step !== 'choose';
  const isHeld = progress !== undefined && !progress.cancel;
  useBackRequest(isHeld || canLeave, () => isDisabled || backup.change());
  useEffect(() => onHeld?.(isHeld), [isHeld, onHeld]);
  return (
    <View style={g.card}>
      <SectionText accessibilityRole="header" style={g.heading}>
        {t('Резервная копия')}
      </SectionText>
      {step === 'choose' && (
        <>
          <SectionText style={g.small}>
            {t(
              'Профиль, ключи, контакты, переписка, конверты, фото, видео и голосовые — в файле с паролем. Храните пароль отдельно: без него копию не открыть.',
            )}
          </SectionText>
          <SectionText style={g.small}>
            {t(
              'Весь архив с файлами — до 100 МиБ. Если данные не помещаются, копия не создаётся. Если файла уже нет на устройстве, скажем об этом.',
            )}
          </SectionText>
          <SectionText style={g.small}>
            {`${t('Последняя подготовленная копия:')} ${created ? dateAndTime(Date.parse(created)) : t('ещё не создавалась')}`}
          </SectionText>
        </>
      )}
      {isOnCall && (
        <SectionText style={g.small}>{t('Завершите звонок, чтобы работать с резервной копией.')}</SectionText>
      )}
      {step === 'choose' && (
        <>
          <Button compact disabled={isDisabled} onPress={backup.create}>
            {t('Создать резервную копию')}
          </Button>
          <Button compact secondary disabled={isDisabled} onPress={() => backup.change('restore')}>
            {t('Восстановить из копии')}
          </Button>
        </>
      )}
      {step === 'create' && <CreateStep backup={backup} />}
      {step === 'restore' && <RestoreStep backup={backup} />}
      {progress && <Progress progress={progress} />}
      <RevealedNotice notice={notice} />
      {canLeave && !progress && (
        <Button compact secondary disabled={isDisabled} onPress={() => backup.change()}>
          {t('Назад')}
        </Button>
      )}
    </View>
  );
}

/** The backup as the settings show it. */
export const NativeBackupEntry = ProfileBackup;

function CreateStep({ backup }: { backup: ProfileBackupState }) {
  const { password, repeated, prepared, isHandedOver, isBusy, isDisabled } = backup;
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
        <Button compact disabled={isDisabled} onPress={backup.save}>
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
  const isComplete = password.length >= SHORTEST_PASSWORD && repeated !== '';
  return (
    <>
      <SecretField
        label={t('Пароль резервной копии')}
        placeholder={t('Пароль — от 10 символов')}
        value={password}
        onChange={backup.setPassword}
        disabled={isDisabled}
      />
      <SecretField
        label={t('Повторите пароль')}
        placeholder={t('Повторите пароль')}
        value={repeated}
        onChange={backup.setRepeated}
        disabled={isDisabled}
      />
      <Button compact disabled={isDisabled || !isComplete} onPress={backup.prepare}>
        {t(isBusy ? 'Готовим копию…' : 'Подготовить файл')}
      </Button>
    </>
  );
}

function RestoreStep({ backup }: { backup: ProfileBackupState }) {
  const { password, picked, inspected, isBusy, isDisabled } = backup;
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
        <Button compact disabled={isDisabled} onPress={backup.restore}>
          {t(isBusy ? 'Восстанавливаем…' : 'Восстановить профиль')}
        </Button>
        <Button compact secondary disabled={isDisabled} onPress={() => backup.change('restore')}>
          {t('Выбрать другой файл')}
        </Button>
      </>
    );
  }
  return (
    <>
      <SectionText style={g.small}>
        {t('Выберите файл .roda и введите его пароль. Сначала проверим копию, затем предложим восстановление.')}
      </SectionText>
      <Button compact secondary disabled={isDisabled} onPress={backup.pick}>
        {picked?.name ?? t('Выберите файл резервной копии.')}
      </Button>
      <SecretField
        label={t('Пароль для восстановления')}
        placeholder={t('Пароль копии')}
        value={password}
        onChange={backup.setPassword}
        disabled={isDisabled}
      />
      <Button compact disabled={isDisabled || !picked || !password} onPress={backup.open}>
        {t(isBusy && picked ? 'Проверяем копию…' : 'Проверить копию')}
      </Button>
    </>
  );
}

function Progress({ progress: { share, cancel } }: { progress: BackupProgress }) {
  const percent = Math.floor(100 * share);
  return (
    <>
      <View
        accessible
        accessibilityRole="progressbar"
        accessibilityLabel={t('Резервная копия')}
        aria-valuemin={0}
        aria-valuemax={100}
        aria-valuenow={percent}
        style={[styles.track, { backgroundColor: colors.line }]}
      >
        <View style={[styles.bar, { width: `${percent}%`, backgroundColor: colors.blue }]} />
      </View>
      {cancel && (
        <Button compact secondary onPress={cancel}>
          {t('Отмена')}
        </Button>
      )}
    </>
  );
}

const styles = StyleSheet.create({
  track: { height: uiSize(6), borderRadius: uiSize(3), overflow: 'hidden' },
  bar: { height: '100%' },
});
