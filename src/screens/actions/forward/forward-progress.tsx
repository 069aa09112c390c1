/*
 * Draws the panel that tells how a forwarding run is doing: recipient, status, bar and counts. The
 * run knows how many messages there are and `waiting` names the stored copies that haven't left,
 * so the finished ones are worked out anew on each render. Byte progress comes from outside: the
 * hook subscribes to the first waiting copy, and its transfer feeds the status, the percentage and
 * the size line.
 */
import { useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { observeReelSendProgress, type ReelSendProgress } from '@/chat/media/transfer/send-progress';
import { fileSize } from '@/core/formats/attachment';
import { t } from '@/core/i18n/language';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import type { ForwardRun } from './forward-run';

type ForwardSendProgressProps = {
  run: ForwardRun;
  /** The copies that haven't left yet. */
  waiting: readonly string[];
  isFailed: boolean;
  recipient: string;
};

/** How far the forwarding has come, and the message that is under way. */
export function ForwardSendProgress({ run, waiting, isFailed: hasFailed, recipient }: ForwardSendProgressProps) {
  const { target, copies, left } = run;
  const total = copies.length + left.length;
  // A message is done only when its copy is stored and no longer waits. With 3 copies, 1 of them
  // waiting, and 2 messages left, `completed` is 2 of 5.
  const completed = copies.length - waiting.length;
  const transfer = useTransfer(target, waiting[0]);
  // A transfer's own percentage counts only when its total is known and it is neither preparing
  // nor failed. Otherwise the bar falls back to whole messages: 2 of 5 gives 40. So the bar stands
  // either for one message or for the run, and the status shows a number only in the first case.
  const hasPercent = !!transfer?.total && !['preparing', 'failed'].includes(transfer.phase);
  const percent = hasPercent ? transfer.percent : Math.floor((100 * completed) / total);
  const color = hasFailed ? colors.red : colors.blue;
  const status = `${t(hasFailed ? 'Не отправлено — можно повторить' : statusOf(left.length, waiting.length, transfer?.phase))}${hasPercent ? ` ${percent}%` : ''}`;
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

function useTransfer(target: object, id = ''): ReelSendProgress | undefined {
  const [transfer, setTransfer] = useState<ReelSendProgress>();
  useEffect(() => {
    // Others may push it off the list that all can read.
    const stop = observeReelSendProgress(target, id, setTransfer);
    // Clearing the state keeps the last copy's figures from showing under the next one before its
    // own come in.
    return () => {
      stop();
      setTransfer(undefined);
    };
  }, [target, id]);
  return transfer;
}

function statusOf(left: number, waiting: number, phase?: ReelSendProgress['phase']): string {
  // The order matters: while messages are still to be copied, this wins over the phase of an
  // upload that already goes on.
  if (left) return 'Подготовка…';
  if (!waiting || phase === 'complete') return 'Переслано';
  if (phase === 'publishing') return 'Подтверждаем отправку…';
  return phase === 'uploading' ? 'Пересылка' : 'Ждёт отправки';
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
