/*
 * Draws a message about an agreement as a card that can only be read. The kind of the packet
 * decides the text: a plan shows its own title with its version and the number of participants,
 * while an answer shows a fixed phrase.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { AgreementPacket } from '@/model/activities/agreement';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';

/** A plan that people agreed on, or somebody's yes to it. */
export function AgreementMessage({ packet }: { packet: AgreementPacket }) {
  // Any kind other than a plan or a confirmation reads as a yes taken back. Revisions count from
  // zero and are shown from one, so revision 0 appears as version 1.
  return (
    <View accessibilityLabel={t('Договорились')} style={styles.card}>
      <View style={styles.head}>
        <SectionText style={styles.emoji}>🤝</SectionText>
        <SectionText style={[styles.title, { color: colors.ink }]}>{t('Договорились')}</SectionText>
      </View>
      <SectionText style={[styles.body, { color: colors.ink }]}>
        {packet.kind === 'plan' ? packet.title : t(packet.kind === 'confirm' ? 'Моё «да»' : 'Забрать своё «да»')}
      </SectionText>
      {packet.kind === 'plan' && (
        <SectionText style={[styles.small, { color: colors.muted }]}>
          {`${t('Версия')} ${packet.revision + 1} · ${packet.participants.length}`}
        </SectionText>
      )}
    </View>
  );
}

/**
 * Made once at load, which is why the colours are set in the component instead.
 */
const styles = StyleSheet.create({
  card: { gap: uiSize(5) },
  head: { flexDirection: 'row', alignItems: 'center', gap: uiSize(8) },
  emoji: { fontSize: uiSize(26) },
  title: { fontSize: uiSize(17), fontWeight: '700' },
  body: { fontSize: uiSize(17), lineHeight: uiSize(23) },
  small: { fontSize: uiSize(12) },
});
