/*
 * Draws two kinds of chat messages that can only be read: a choice among several options, and a
 * short rhythm. Both cards get a parsed packet and turn it straight into text and bars. They keep
 * no state and take no press.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { ChooseTogetherPacket } from '@/model/activities/choose-together';
import type { RhythmPacket } from '@/model/activities/rhythm/packet';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';

/** A question with several answers, or how somebody shared out three tokens among them. Nobody can do that any more. */
export function ChooseTogetherMessage({ packet }: { packet: ChooseTogetherPacket }) {
  const isChoice = packet.kind === 'choice';
  // For a question the options are numbered from 1. Otherwise each place shows its tokens as dots,
  // so that [2, 0, 1] becomes "1: ●● · 2: ○ · 3: ●". Repeating a dot zero times gives an empty
  // string, which is why the hollow one steps in. A count must not be negative, since repeat
  // throws then.
  const options = isChoice
    ? packet.options.map((option, place) => `${place + 1}. ${option}`)
    : packet.tokens.map((tokens, place) => `${place + 1}: ${'●'.repeat(tokens) || '○'}`);
  return (
    <View testID="choose-together-message" accessibilityLabel={t('Выберем вместе')} style={styles.card}>
      <View style={styles.head}>
        <SectionText style={styles.emoji}>🎯</SectionText>
        <SectionText style={[styles.name, { color: colors.ink }]}>{t('Выберем вместе')}</SectionText>
      </View>
      <SectionText style={[styles.line, { color: colors.ink }]}>
        {isChoice ? packet.question : t('Выбор сохранён')}
      </SectionText>
      <SectionText style={[styles.options, { color: colors.muted }]}>{options.join(' · ')}</SectionText>
    </View>
  );
}

/**
 * At 120 beats a minute, four seconds hold 8 beats, so each of the 16 steps lasts half a beat, or
 * 0.25 s.
 */
const STEPS = Array.from({ length: 16 }, (_, step) => step);

/** Four seconds of a rhythm that people once made together. */
export function SharedRhythmMessage({ packet: { title, hits } }: { packet: RhythmPacket }) {
  // The bars are hidden from screen readers, which get the label and the title instead.
  return (
    <View testID="rhythm-message" accessibilityLabel={t('Твой ритм')} style={[styles.card, styles.rhythm]}>
      <SectionText style={[styles.over, { color: colors.blue }]}>{`${t('Тест')} · 🎵 ${t('Твой ритм')}`}</SectionText>
      <SectionText style={[styles.title, { color: colors.ink }]}>{title}</SectionText>
      <View aria-hidden importantForAccessibility="no-hide-descendants" style={styles.beat}>
        {STEPS.map(step => {
          // Several hits may fall on one step, and they add up. A hit whose step isn't between 0
          // and 15 matches no bar and isn't drawn.
          const count = hits.filter(hit => hit.step === step).length;
          // A silent step keeps a grey stub of 6, and each hit adds 6: two hits make 18, four make
          // 30, which is the full height of the row. The bars are centred, so they grow both up
          // and down.
          const look = { height: uiSize(6 + 6 * count), backgroundColor: count ? colors.blue : colors.line };
          return <View key={step} style={[styles.bar, look]} />;
        })}
      </View>
      <SectionText style={[styles.small, { color: colors.muted }]}>4 s · 120 BPM</SectionText>
    </View>
  );
}

const styles = StyleSheet.create({
  card: { maxWidth: '100%', minHeight: 44, gap: uiSize(6) },
  head: { flexDirection: 'row', alignItems: 'center', gap: uiSize(8) },
  emoji: { fontSize: uiSize(31) },
  name: { flexShrink: 1, fontSize: uiSize(17), fontWeight: '700' },
  line: { fontSize: uiSize(15) },
  options: { fontSize: uiSize(13) },
  rhythm: { minWidth: uiSize(175) },
  over: { fontSize: uiSize(12), fontWeight: '700' },
  title: { fontSize: uiSize(18), fontWeight: '700' },
  beat: { flexDirection: 'row', alignItems: 'center', gap: uiSize(3), height: uiSize(30) },
  bar: { flex: 1, borderRadius: uiSize(3) },
  small: { fontSize: uiSize(12) },
});
