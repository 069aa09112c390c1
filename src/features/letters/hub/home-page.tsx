/*
 * Draws the home page: an introduction, a card for each entry of socialHomeCards, and the deck of
 * tools. It keeps no state of its own. Cards and deck report a press through the same onOpen, with
 * the key of an envelope or of a tool, and the caller decides which page follows.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useTutorialTarget } from '@/screens/shell/tutorial-targets';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { socialColors } from '@/ui/theme/social-colors';
import { colors } from '@/ui/theme/themed-styles';
import { TogetherCard } from '../../together/tools/card';
import { type DeckTool, TogetherToolsDeck } from '../../together/tools/deck';
import { socialEyebrow, socialHomeCards, TogetherEnvelopeCardArt } from '../look/home-cards';
import type { EnvelopeMode } from '../looks/look-list';

type HomePageProps = { onOpen: (page: EnvelopeMode | DeckTool) => void };

/** What there is to do with those who are close. */
export function HomePage({ onOpen }: HomePageProps) {
  // Hooks must run in the same number and order at each render, so both targets are taken here and
  // not inside the loop over the cards. The keys are those of the cards, while the tutorial knows
  // the "together" card as "joint".
  const targets = { support: useTutorialTarget('support'), together: useTutorialTarget('joint') };
  return (
    <View style={styles.page}>
      <Introduction />
      {socialHomeCards.map(({ key, ...card }, position) => (
        <TogetherCard
          key={key}
          ref={targets[key]}
          eyebrow={socialEyebrow({ key, ...card }, position)}
          title={card.title}
          hint={card.hint}
          ground={key === 'support' ? 'honey' : 'lilac'}
          onPress={() => onOpen(key)}
        >
          <TogetherEnvelopeCardArt kind={key} />
        </TogetherCard>
      ))}
      <TogetherToolsDeck onOpen={onOpen} />
    </View>
  );
}

function Introduction() {
  // The style sheet below is made once, when the module loads, and holds no colours; they are read
  // here at each render instead.
  const accent = { color: socialColors.accent };
  return (
    <View style={styles.introduction}>
      <View aria-hidden style={[styles.ring, { borderColor: socialColors.accent }]}>
        <SectionText style={[styles.star, accent]}>✧</SectionText>
      </View>
      <SectionText style={[styles.eyebrow, { color: colors.muted }]}>{t('ДРУЗЬЯ, СЕМЬЯ И ЛЮБИМЫЕ')}</SectionText>
      <SectionText accessibilityRole="header" style={[styles.headline, { color: colors.ink }]}>
        {t('На связи')}
        {'\n'}
        <SectionText style={[styles.ending, accent]}>{t('с близкими')}</SectionText>
      </SectionText>
      <SectionText style={[styles.about, { color: colors.muted }]}>
        {t('Поговорить, поддержать, поделиться.')}
        {'\n'}
        {t('Повод всегда найдётся.')}
      </SectionText>
    </View>
  );
}

/**
 * The ring is placed absolutely, so it takes no room from the words beside it; its radius of 32 is
 * half of its 64, which makes it a circle. The margin under the introduction adds to the gap of
 * the page, so the first card stands 14 + 14 = 28 units below.
 */
const styles = StyleSheet.create({
  page: { gap: uiSize(14) },
  introduction: { marginBottom: uiSize(14) },
  ring: {
    position: 'absolute',
    top: 0,
    right: 0,
    width: uiSize(64),
    height: uiSize(64),
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 1,
    borderRadius: uiSize(32),
    transform: [{ rotate: '-15deg' }],
    pointerEvents: 'none',
  },
  star: { fontSize: uiSize(30) },
  eyebrow: { fontSize: uiSize(9), fontWeight: '700', letterSpacing: uiSize(1.6) },
  headline: { marginTop: uiSize(10), fontSize: uiSize(42), lineHeight: uiSize(46) },
  ending: { fontFamily: 'serif', fontStyle: 'italic' },
  about: { marginTop: uiSize(8), fontSize: uiSize(13) },
});
