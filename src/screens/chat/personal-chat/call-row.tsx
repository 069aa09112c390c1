/*
 * Draws a logged call as a bubble, placed and coloured like a message by its direction. The entry
 * alone decides what is said: the kind of call and its time in the upper line, an arrow and the
 * outcome in the lower one. A call that lasted shows its length, any other the short text for its
 * reason.
 */
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import { type CallLogEntry, isMissedCall } from '@/calls/state/call-log-entry';
import { t } from '@/core/i18n/language';
import { clockTime } from '@/screens/message/bubble/meta-line';
import { Icon } from '@/ui/kit/icons/icon';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { memo } from '@/ui/theme/look';
import { colors } from '@/ui/theme/themed-styles';
import { chatCallText } from './call-text';

/** A call among the messages. */
export const CallNotice = memo(function CallNotice({ log }: { log: CallLogEntry }) {
  // The width grows with the system's type size so that the words still fit: at 1.5 it is half as
  // wide again, while below 1 it stays as it is. The maxWidth of 90% in the styles keeps it inside
  // the row.
  const { fontScale } = useWindowDimensions();
  // The duration is in seconds and is rounded up to whole minutes, so 61 reads as 2 and a call of
  // 5 seconds as 1. With 0 there was no talk to measure, and the reason is shown instead.
  const { incoming, video, reason, duration, time } = log;
  const isMissed = isMissedCall(log);
  // Red marks the phone, the arrow and the outcome of a missed call; the title keeps the usual
  // ink.
  const color = isMissed ? colors.red : colors.ink;
  return (
    <View
      style={[
        styles.notice,
        incoming ? styles.incoming : styles.outgoing,
        {
          width: chatUiSize(252) * Math.max(1, fontScale),
          backgroundColor: incoming ? colors.incoming : colors.outgoing,
          borderColor: colors.line,
        },
      ]}
    >
      <View style={[styles.badge, { backgroundColor: colors.surface }]}>
        <Icon name="phone" size={18} color={color} />
      </View>
      <View style={styles.words}>
        <View style={styles.line}>
          <SectionText style={[styles.title, { color: colors.ink }]}>
            {t(video ? 'Видеозвонок' : 'Аудиозвонок')}
          </SectionText>
          <SectionText style={[styles.small, { color: colors.muted }]}>{clockTime(time)}</SectionText>
        </View>
        <View style={styles.line}>
          <Icon name={incoming ? 'arrowDown' : 'arrowUp'} size={13} color={color} />
          <SectionText style={[styles.small, styles.result, { color }]}>
            {duration > 0 ? `${Math.ceil(duration / 60)}${t(' мин.')}` : chatCallText(reason)}
          </SectionText>
        </View>
      </View>
    </View>
  );
});

/**
 * The title and the outcome take the room that is left in their lines, which pushes the clock time
 * to the right edge. The corner made smaller is at the bottom, on the side the bubble is aligned
 * to.
 */
const styles = StyleSheet.create({
  notice: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: chatUiSize(10),
    maxWidth: '90%',
    minHeight: chatUiSize(54),
    padding: chatUiSize(9),
    borderWidth: 1,
    borderRadius: chatUiSize(16),
  },
  incoming: { alignSelf: 'flex-start', borderBottomLeftRadius: chatUiSize(6) },
  outgoing: { alignSelf: 'flex-end', borderBottomRightRadius: chatUiSize(6) },
  badge: {
    width: chatUiSize(36),
    height: chatUiSize(36),
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: chatUiSize(18),
  },
  words: { flex: 1 },
  line: { flexDirection: 'row', alignItems: 'center', gap: chatUiSize(4) },
  title: { flex: 1, fontSize: chatUiSize(15), fontWeight: '600' },
  small: { fontSize: chatUiSize(12) },
  result: { flex: 1 },
});
