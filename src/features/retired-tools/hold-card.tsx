/*
 * Shows a held object as a card: a heading, the drawing for its shape and, if there is one, the
 * note that came with it.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { HoldPacket } from '@/model/activities/hold';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';
import { HoldObjectArt } from './hold-art';

/** A paper object that somebody put into the other one's hands. */
export function HoldMessage({ packet: { shape, note } }: { packet: HoldPacket }) {
  // An empty note gets no text element, as it would still take up a line and a gap. The drawing is
  // scaled by the same function as the card, so 112 of the 216 units of width hold at each chat
  // scale.
  return (
    <View style={styles.card}>
      <SectionText style={[styles.head, { color: colors.blue }]}>
        {`${t('Держи')} · ${t('Сохранённый объект')}`}
      </SectionText>
      <View style={styles.art}>
        <HoldObjectArt shape={shape} size={chatUiSize(112)} />
      </View>
      {note !== '' && <SectionText style={[styles.note, { color: colors.ink }]}>{note}</SectionText>}
    </View>
  );
}

const styles = StyleSheet.create({
  card: { width: chatUiSize(216), maxWidth: '100%', gap: chatUiSize(6) },
  head: { fontSize: chatUiSize(12), fontWeight: '700' },
  art: { alignItems: 'center' },
  note: { fontSize: chatUiSize(17), lineHeight: chatUiSize(23) },
});
