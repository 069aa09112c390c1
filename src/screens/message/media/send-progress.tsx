import { useCallback, useSyncExternalStore } from 'react';
import { StyleSheet, View } from 'react-native';
import {
  type ReelSendProgress as Progress,
  readReelSendProgress,
  watchReelSendProgress,
} from '@/chat/media/transfer/send-progress';
import { fileSize } from '@/core/formats/attachment';
import { t } from '@/core/i18n/language';
import type { AnyMessage } from '@/model/messages/message-records';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { streamedVideoState } from './streamed-video';

const LABELS = {
  preparing: 'Подготовка…',
  uploading: 'Отправка',
  publishing: 'Завершаем…',
  failed: 'Не отправлено',
} as const;

type ReelSendProgressProps = {
  source: object | undefined;
  message: AnyMessage;
  /** There is room for a number, not for words. */
  isTile: boolean;
};

/** How far an own photo or video has left, over its picture. */
export function ReelSendProgress({ source, message, isTile }: ReelSendProgressProps) {
  const { id, status, secureFailure, attachment } = message;
  const watch = useCallback((changed: () => void) => watchReelSendProgress(source, id, changed), [source, id]);
  const read = () => readReelSendProgress(source, id);
  const progress = useSyncExternalStore(watch, read);
  const isRound = !!attachment?.roundVideo;
  const isWaiting = !progress && isRound && status === 'pending';
  const isCancelled = streamedVideoState(message) === 'cancelled';
  if (secureFailure || isCancelled || !(progress || isWaiting) || progress?.phase === 'complete') return null;
  return <SendProgressCard progress={progress} isRound={isRound} isTile={isTile} />;
}

type SendProgressCardProps = { progress: Progress | undefined; isRound: boolean; isTile: boolean };

function SendProgressCard({ progress, isRound, isTile }: SendProgressCardProps) {
  const { phase = 'preparing', percent = 0, acknowledged = 0, total = 0 } = progress ?? {};
  const label = t(LABELS[phase as keyof typeof LABELS]);
  const isCounted = phase !== 'preparing';
  const color = phase === 'failed' ? '#5d1f2be6' : '#102c45e6';
  const share = (
    <SectionText style={isRound ? styles.largeShare : styles.share}>{progress ? `${percent}%` : '…'}</SectionText>
  );
  const words = (
    <SectionText numberOfLines={isRound ? 1 : 2} style={styles.label}>
      {label}
    </SectionText>
  );
  const bar = (
    <View style={[styles.track, isRound && styles.shortTrack]}>
      <View style={[styles.bar, { width: `${percent}%` }]} />
    </View>
  );
  return (
    <View
      role="progressbar"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={isCounted ? percent : undefined}
      aria-valuetext={isCounted ? `${label} ${percent}%` : label}
      style={isRound ? styles.circle : styles.top}
    >
      {isRound ? (
        <View style={[styles.card, { backgroundColor: color }]}>
          {share}
          {words}
          {bar}
          {total > 0 && (
            <SectionText style={styles.bytes}>{`${fileSize(acknowledged)} / ${fileSize(total)}`}</SectionText>
          )}
        </View>
      ) : (
        <View style={[styles.strip, { backgroundColor: color }]}>
          <View style={styles.line}>
            {!isTile && words}
            {share}
          </View>
          {bar}
        </View>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  top: {
    position: 'absolute',
    top: chatUiSize(8),
    left: chatUiSize(8),
    // A photo has its three dots in that corner.
    right: chatUiSize(48),
    pointerEvents: 'none',
  },
  strip: {
    width: '100%',
    maxWidth: chatUiSize(260),
    gap: chatUiSize(4),
    paddingHorizontal: chatUiSize(6),
    paddingVertical: chatUiSize(6),
    borderWidth: 1,
    borderColor: '#ffffff40',
    borderRadius: chatUiSize(12),
  },
  line: {
    flexDirection: 'row',
    // On a narrow phone there is no room for both beside each other in every language.
    flexWrap: 'wrap',
    alignItems: 'center',
    justifyContent: 'space-between',
    columnGap: chatUiSize(8),
  },
  circle: {
    ...StyleSheet.absoluteFill,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: '#00000059',
    pointerEvents: 'none',
  },
  card: {
    minWidth: chatUiSize(104),
    maxWidth: '82%',
    alignItems: 'center',
    gap: chatUiSize(4),
    padding: chatUiSize(10),
    borderRadius: chatUiSize(19),
  },
  label: { flexShrink: 1, fontSize: chatUiSize(11), color: '#ffffff' },
  share: { fontSize: chatUiSize(13), fontWeight: '700', color: '#ffffff' },
  largeShare: { fontSize: chatUiSize(17), fontWeight: '700', color: '#ffffff' },
  track: { width: '100%', height: 3, borderRadius: 2, overflow: 'hidden', backgroundColor: '#ffffff40' },
  shortTrack: { width: chatUiSize(84) },
  bar: { height: 3, backgroundColor: '#ffffff' },
  bytes: { fontSize: chatUiSize(10), color: '#ffffffcc' },
});
