/*
 * Draws a handed-over task, or the answer to one, as a card without buttons. A bag shows its own
 * title and its items; an answer shows the phrase that belongs to its action. A note may stand
 * under either.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { HandoffAction, HandoffPacket } from '@/model/activities/handoff';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';

/**
 * The mapped type demands a phrase for each action, so a new HandoffAction won't compile until it
 * has one here.
 */
const ANSWERS: { readonly [action in HandoffAction]: string } = {
  accept: 'Беру дело',
  question: 'Есть вопрос',
  return: 'Вернуть дело',
};

/** Something that one person passes on to another, with all that belongs to it, or the answer. */
export function HandoffMessage({ packet }: { packet: HandoffPacket }) {
  // Undefined for an answer, which hides the last line. An empty list still counts as present and
  // shows "0".
  const items = packet.kind === 'bag' ? packet.items : undefined;
  // The last line starts with the count: two items labelled Keys and Card give "2 · Keys · Card".
  return (
    <View style={styles.card}>
      <SectionText style={[styles.title, { color: colors.blue }]}>{`👜 ${t('Передай дело')}`}</SectionText>
      <SectionText style={[styles.main, { color: colors.ink }]}>
        {packet.kind === 'bag' ? packet.title : t(ANSWERS[packet.action])}
      </SectionText>
      {packet.note !== '' && <SectionText style={[styles.note, { color: colors.ink }]}>{packet.note}</SectionText>}
      {items && (
        <SectionText style={[styles.small, { color: colors.muted }]}>
          {[items.length, ...items.map(({ label }) => label)].join(' · ')}
        </SectionText>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  card: { gap: chatUiSize(8), minWidth: chatUiSize(190) },
  title: { fontSize: chatUiSize(17), fontWeight: '700' },
  main: { fontSize: chatUiSize(18) },
  note: { fontSize: chatUiSize(15) },
  small: { fontSize: chatUiSize(12) },
});
