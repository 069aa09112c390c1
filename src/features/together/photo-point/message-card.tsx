/*
 * Draws the card of a photo's thread from plain values, and reports a press. It keeps no state and
 * looks nothing up about the thread: the caller counts points, replies and news, while the look
 * and the permission to open come from the surroundings. A finished thread changes several parts
 * at once, namely the badge, the dot, the line of numbers and the words at the end.
 */
import { type ReactNode, useContext } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { language, t } from '@/core/i18n/language';
import { useInnerPress } from '@/screens/media/playback/inner-press';
import { CanOpenTools } from '@/screens/message/bubble/tool-message';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { usePhotoPointLook } from './look/appearance';
import { PhotoPointIcon } from './look/icon';
import { photoPointCounts } from './texts/counts.words';

/** What a chat says of a photo that people ask about. */
export type PhotoPointCard = {
  /**
   * Cut after three lines on the card, but read out in full by a screen reader.
   */
  topic: string;
  /**
   * Stands as a bare number before the replies, which come with their word.
   */
  points: number;
  replies: number;
  /** How much of it the user hasn't seen yet. */
  unread: number;
  /**
   * Also hides the receipt, and gives the pill words even when nothing is unread.
   */
  finished: boolean;
  /** The point that was chosen in the end, and who had placed it. */
  finalPoint?: { number: number; author: string } | undefined;
};

type PhotoPointMessageProps = {
  /**
   * Everything the card says, already counted: nothing here is derived from messages.
   */
  card: PhotoPointCard;
  onPress: () => void;
  /** What became of the message. */
  receipt?: ReactNode;
};

/** Stands below such a photo, and opens what people say about it. */
export function PhotoPointMessage({ card, onPress, receipt }: PhotoPointMessageProps) {
  // Read at each render from the chosen look. The green and red of the state are fixed instead, so
  // they mean the same in every look.
  const { ink, accent, muted, primary, onAccent, paper } = usePhotoPointLook();
  const press = useInnerPress(onPress);
  // Decided by what surrounds the message, not by a prop. The card is then faded and announced as
  // disabled.
  const disabled = !useContext(CanOpenTools);
  const { topic, points, replies, unread, finished, finalPoint } = card;
  // Worded for the current language, as the forms of the nouns depend on the numbers.
  const counts = photoPointCounts(language(), points, replies, unread);
  // Replaces the separate texts for a screen reader. With nothing unread it has three parts, and
  // with news a fourth, so nobody hears of zero updates.
  const label = [t('Открыть «Покажи где»'), topic, counts.stats, ...(unread ? [counts.updates] : [])].join('. ');
  // The line of numbers names the final point only if the thread is finished and has one: number 2
  // placed by Boris gives “№2 · Boris”. A thread finished without a choice keeps its counts. In
  // the pill news goes before the result, so “Результат” shows only once all is read.
  return (
    <Pressable
      {...press}
      testID="photo-point-card"
      accessibilityRole="button"
      accessibilityLabel={label}
      accessibilityState={{ disabled }}
      style={[styles.card, { backgroundColor: paper }, disabled && styles.faded]}
    >
      <View style={styles.row}>
        <PhotoPointIcon name="layers" size={23} color={accent} />
        <SectionText style={[styles.title, { color: ink }]}>{t('Покажи где')}</SectionText>
      </View>
      <SectionText numberOfLines={3} style={[styles.topic, { color: ink }]}>
        {topic}
      </SectionText>
      {finished && <SectionText style={styles.finished}>{`✓ ${t('Обсуждение завершено')}`}</SectionText>}
      <View style={styles.row}>
        <PhotoPointIcon name="dot" size={17} color={finished ? '#229e48' : '#e53935'} />
        <SectionText numberOfLines={1} style={[styles.stats, { color: muted }]}>
          {finished && finalPoint
            ? `${t('№{0}', [finalPoint.number])} · ${finalPoint.author}`
            : `${points} · ${counts.replies}`}
        </SectionText>
        {!finished && receipt}
        <View style={[styles.pill, { backgroundColor: primary }]}>
          {(finished || unread > 0) && (
            <SectionText style={[styles.news, { color: onAccent }]}>
              {unread > 0 ? counts.updates : t('Результат')}
            </SectionText>
          )}
          <View style={[styles.chevron, { borderColor: onAccent }]} />
        </View>
      </View>
    </Pressable>
  );
}

/**
 * The chevron is no picture: a square with only its top and right borders, turned by 45 degrees,
 * points to the right. The pill's least width and height keep it easy to hit when it holds the
 * chevron alone.
 */
const styles = StyleSheet.create({
  card: { padding: chatUiSize(11), gap: chatUiSize(5) },
  faded: { opacity: 0.5 },
  row: { flexDirection: 'row', alignItems: 'center', gap: chatUiSize(7) },
  title: { flex: 1, fontSize: chatUiSize(18), fontWeight: '700' },
  topic: { fontSize: chatUiSize(18) },
  finished: {
    alignSelf: 'flex-start',
    paddingHorizontal: chatUiSize(9),
    paddingVertical: chatUiSize(3),
    borderRadius: chatUiSize(11),
    overflow: 'hidden',
    fontSize: chatUiSize(13),
    color: '#1b6f30',
    backgroundColor: '#dff3d7',
  },
  stats: { flex: 1, fontSize: chatUiSize(14) },
  pill: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: chatUiSize(6),
    minWidth: chatUiSize(34),
    minHeight: chatUiSize(32),
    paddingHorizontal: chatUiSize(10),
    borderRadius: chatUiSize(14),
  },
  news: { fontSize: chatUiSize(13), fontWeight: '600' },
  chevron: {
    width: chatUiSize(10),
    height: chatUiSize(10),
    borderTopWidth: 2,
    borderRightWidth: 2,
    transform: [{ rotate: '45deg' }],
  },
});
