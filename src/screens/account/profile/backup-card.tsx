/*
 * Leads through saving and restoring a profile in steps: a choice first, then creating or
 * restoring. A single `work` object is shared by the card and both steps, so busy state, progress
 * and notices are the same whichever step started the task. After a file is handed over, the
 * creating step calls `noteBackup`, which belongs to the date shown at the choice. While a task
 * that cannot be cancelled runs, the card reports itself as held.
 */
import { useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { assertFilesFit } from '@/account/backup/files-fit';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { dateAndTime } from '@/core/i18n/date-writer';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useBackRequest } from '@/ui/kit/windows/back-request';
import { colors } from '@/ui/theme/themed-styles';
import { RevealedNotice } from '../look/notices';
import { CreateBackup } from './create-backup';
import { RestoreBackup } from './restore-backup';
import { type BackupProgress, useBackupWork } from './use-backup-work';
import { useLastBackup } from './use-last-backup';

type ProfileBackupProps = {
  restoreOnly?: boolean;
  /** Told whether the device is being changed: nobody may leave then. */
  onHeld?: (isHeld: boolean) => void;
};

/** Saves the whole profile to a file, and brings one back. With `restoreOnly` for somebody who has no profile here yet. */
export function ProfileBackup({ restoreOnly = false, onHeld }: ProfileBackupProps) {
  // With `restoreOnly` the card starts at restoring and `canLeave` stays false, so no way back to
  // the choice is drawn.
  const [step, setStep] = useState<'choose' | 'create' | 'restore'>(restoreOnly ? 'restore' : 'choose');
  const [created, noteBackup] = useLastBackup(!restoreOnly);
  const work = useBackupWork();
  const { isOnCall, isDisabled, progress, notice } = work;
  // The notice is cleared first, or a failure from one step would still stand under the next.
  const go = (next: typeof step) => {
    work.say('');
    setStep(next);
  };
  /** Whoever has more files than a backup holds hears of it before choosing a password. */
  const create = () =>
    work.run(async () => {
      // When the files do not fit this throws, `setStep` is not reached, and the card stays at the
      // choice.
      await assertFilesFit(await nativeProfile.getIdentity());
      setStep('create');
    });
  const canLeave = !restoreOnly && step !== 'choose';
  // Progress with a `cancel` can be stopped by the user, so it holds nobody. Progress without one,
  // such as a share of 0.4 alone, means the work must run to its end.
  const isHeld = progress !== undefined && !progress.cancel;
  // Listens during held work even with `restoreOnly`, where there is no step to go back to. While
  // the work is disabled the request changes nothing; otherwise it leads to the choice.
  useBackRequest(isHeld || canLeave, () => isDisabled || go('choose'));
  // Also reports false on mounting, and reports again whenever the caller passes a new function,
  // so callers do best with a stable one.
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
          <Button compact disabled={isDisabled} onPress={create}>
            {t('Создать резервную копию')}
          </Button>
          <Button compact secondary disabled={isDisabled} onPress={() => go('restore')}>
            {t('Восстановить из копии')}
          </Button>
        </>
      )}
      {step === 'create' && <CreateBackup work={work} onSaved={noteBackup} />}
      {step === 'restore' && <RestoreBackup work={work} />}
      {progress && <Progress progress={progress} />}
      <RevealedNotice notice={notice} />
      {canLeave && !progress && (
        <Button compact secondary disabled={isDisabled} onPress={() => go('choose')}>
          {t('Назад')}
        </Button>
      )}
    </View>
  );
}

/** The backup as the settings show it. */
export const NativeBackupEntry = ProfileBackup;

/**
 * Draws the share of the work done, from 0 to 1, and a cancel button only if the task can be
 * stopped.
 */
function Progress({ progress: { share, cancel } }: { progress: BackupProgress }) {
  // Rounded down so that the bar is not full too early: a share of 0.996 gives 99, and 100 appears
  // only at 1.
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
