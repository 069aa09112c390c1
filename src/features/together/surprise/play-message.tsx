/*
 * Draws the card that stands in a chat for a message of a shared activity. The words come from the
 * message itself, read again at each drawing, while the organizer, the progress and the way to
 * open it come from the caller. The button needs `onOpen` to be there at all, and the
 * `CanOpenTools` context to be enabled.
 */
import { useContext } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { experimentMessage } from '@/model/activities/experiment/packet';
import type { SurpriseSummary } from '@/model/activities/experiment/surprise';
import type { ToolEntry } from '@/model/activities/packet-text';
import { useInnerPress } from '@/screens/media/playback/inner-press';
import { CanOpenTools } from '@/screens/message/bubble/tool-message';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';

export type TogetherPlayMessageProps = {
  entry: ToolEntry;
  /** Opens what the message belongs to; nothing when that can only be read. */
  onOpen?: (() => void) | undefined;
  /** Of a message that begins a surprise. */
  surpriseSummary?: SurpriseSummary | undefined;
  /** Who began it. */
  organizerName: string;
};

/** The card of a message with which people do something together. */
export function TogetherPlayMessage({ entry, onOpen, surpriseSummary, organizerName }: TogetherPlayMessageProps) {
  // Called for its effect alone: `t` takes no language, so the card has to be drawn again when
  // that changes.
  useLanguage();
  // Runs even without `onOpen`, when no button is drawn, because hooks must be called in the same
  // order each time.
  const press = useInnerPress(onOpen);
  const disabled = !useContext(CanOpenTools);
  // Undefined for a message that is no experiment packet, which then gets the general title. A
  // start shows its title, other packets their text; `||` makes an empty text fall back as well.
  const packet = experimentMessage(entry.message);
  const { ink, muted, blue, onAccent } = colors;
  const small = [styles.small, { color: muted }];
  // With 2 of 5 done and 3 unread the progress reads “2 / 5 · +3”; with nothing unread it is just
  // “2 / 5”.
  return (
    <View style={styles.card}>
      <SectionText style={small}>{organizerName}</SectionText>
      <SectionText style={[styles.title, { color: ink }]}>
        {packet?.kind === 'start' ? packet.title : packet?.text || t('Действовать вместе')}
      </SectionText>
      {surpriseSummary && (
        <SectionText style={small}>
          {`${surpriseSummary.done} / ${surpriseSummary.total}${surpriseSummary.unread ? ` · +${surpriseSummary.unread}` : ''}`}
        </SectionText>
      )}
      {onOpen && (
        <Pressable
          {...press}
          accessibilityRole="button"
          accessibilityLabel={t('Открыть')}
          accessibilityState={{ disabled }}
          style={[styles.button, { backgroundColor: blue }, disabled && styles.faded]}
        >
          <SectionText style={{ color: onAccent }}>{`${t('Открыть')} ↗`}</SectionText>
        </Pressable>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  card: { gap: chatUiSize(6), minWidth: chatUiSize(220) },
  title: { fontSize: chatUiSize(17), fontWeight: '700' },
  small: { fontSize: chatUiSize(13) },
  button: {
    alignSelf: 'flex-end',
    minHeight: 36,
    justifyContent: 'center',
    paddingHorizontal: chatUiSize(14),
    borderRadius: chatUiSize(18),
  },
  faded: { opacity: 0.5 },
});
