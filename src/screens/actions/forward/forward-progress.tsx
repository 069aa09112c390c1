import { useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { observeReelSendProgress, type ReelSendProgress } from '@/chat/media/transfer/send-progress';
import { fileSize } from '@/core/formats/attachment';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import type { ForwardRun } from './forward-run';

type ForwardSendProgressProps = { run: ForwardRun; isFailed: boolean; recipient: string };

/** How far the forwarding has come, and the message that is under way. */
export function ForwardSendProgress({ run, isFailed, recipient }: ForwardSendProgressProps) {
  useLanguage();
  const { total, completed } = run;
  const transfer = useTransfer(run);
  const hasPercent = !!transfer?.total && transfer.phase !== 'preparing';
  const percent = hasPercent ? transfer.percent : Math.floor((100 * completed) / total);
  const hasFailed = isFailed || transfer?.phase === 'failed';
  const color = hasFailed ? colors.red : colors.blue;
  const status = `${t(statusOf(run, hasFailed, transfer?.phase))}${hasPercent ? ` ${percent}%` : ''}`;
  // It always goes to one chat.
  const counts = `${t('Сообщения')}: ${completed} / ${total} · ${t('Чаты')}: ${completed === total ? 1 : 0} / 1`;
  return (
    <View
      accessible
      accessibilityRole="progressbar"
      accessibilityLabel={t('Пересылка')}
      accessibilityValue={{ min: 0, max: 100, now: percent, text: `${status} · ${counts}` }}
      style={looks.panel}
    >
      <SectionText numberOfLines={1} style={[styles.name, { color: colors.ink }]}>
        {recipient}
      </SectionText>
      <SectionText style={{ fontSize: uiSize(14), color: hasFailed ? colors.red : colors.text }}>{status}</SectionText>
      <View style={[styles.track, { backgroundColor: colors.line }]}>
        <View style={[styles.bar, { width: `${percent}%`, backgroundColor: color }]} />
      </View>
      <SectionText style={[styles.detail, { color: colors.muted }]}>{counts}</SectionText>
      {!!transfer?.total && (
        <SectionText style={[styles.detail, { color: colors.muted }]}>
          {`${fileSize(transfer.acknowledged)} / ${fileSize(transfer.total)}`}
        </SectionText>
      )}
    </View>
  );
}

function useTransfer({ target, pendingId = '' }: ForwardRun): ReelSendProgress | undefined {
  const [transfer, setTransfer] = useState<ReelSendProgress>();
  useEffect(() => {
    // Others may push it off the list that all can read.
    const stop = observeReelSendProgress(target, pendingId, setTransfer);
    return () => {
      stop();
      setTransfer(undefined);
    };
  }, [target, pendingId]);
  return transfer;
}

function statusOf({ completed, total }: ForwardRun, hasFailed: boolean, phase?: ReelSendProgress['phase']): string {
  if (hasFailed) return 'Не отправлено — можно повторить';
  if (completed === total || phase === 'complete') return 'Переслано';
  if (phase === 'publishing') return 'Подтверждаем отправку…';
  return phase === 'uploading' ? 'Пересылка' : 'Подготовка…';
}

const looks = themedStyles(() => ({
  panel: { gap: uiSize(6), padding: uiSize(14), borderRadius: uiSize(16), backgroundColor: colors.background },
}));

const styles = StyleSheet.create({
  name: { fontSize: uiSize(16), fontWeight: '600' },
  track: { height: uiSize(4), borderRadius: uiSize(2), overflow: 'hidden' },
  bar: { height: '100%' },
  detail: { fontSize: uiSize(12) },
});
