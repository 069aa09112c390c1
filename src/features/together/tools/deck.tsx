/*
 * Shows a heading and a card for each tool that can be begun, and tells the caller which one was
 * pressed. What a card says and shows comes from the `cards` table; opening the tool is left to
 * `onOpen`.
 */
import { Image, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { artwork } from '@/platform/artwork';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { socialColors } from '@/ui/theme/social-colors';
import { warmTogetherPalette } from '@/ui/theme/warm-palette';
import { TogetherCard } from './card';

/**
 * Narrower than `TogetherTool`: `help` has no card.
 */
export type DeckTool = 'point' | 'surprise' | 'challenge';
type DeckCard = { title: string; hint: string; ground: 'sky' | 'rose' | 'peach'; picture: string };

/**
 * The order here is the order on the screen. A tool that is added to `DeckTool` doesn't compile
 * until it has an entry.
 */
const cards: { readonly [tool in DeckTool]: DeckCard } = {
  point: {
    title: 'Покажи где',
    hint: 'Точка на фото вместо долгих объяснений',
    ground: 'sky',
    picture: 'together/point-card-v133',
  },
  surprise: {
    title: 'Сговорились',
    hint: 'Маленькие роли для большого настоящего сюрприза или мероприятия',
    ground: 'rose',
    picture: 'together/surprise-gift',
  },
  challenge: {
    title: 'Челендж',
    hint: 'Одна идея. Ваши люди. Цепочка тёплых моментов.',
    ground: 'peach',
    picture: 'together/challenge-card-v133',
  },
};

/** The heading is large by itself: more would break its words. */
const LARGEST = 1.15;

type TogetherToolsDeckProps = {
  onOpen: (tool: DeckTool) => void;
  /** Also what only groups can do. */
  groupOnlyAvailable?: boolean;
};

/** What people can do together, a card each. */
export function TogetherToolsDeck({ onOpen, groupOnlyAvailable = true }: TogetherToolsDeckProps) {
  const palette = warmTogetherPalette();
  // `Object.keys` gives plain strings, hence the cast. With `groupOnlyAvailable` false, `point`
  // and `surprise` remain.
  const tools = (Object.keys(cards) as DeckTool[]).filter(tool => tool !== 'challenge' || groupOnlyAvailable);
  return (
    <>
      <View>
        <SectionText
          accessibilityRole="header"
          maxFontSizeMultiplier={LARGEST}
          style={[styles.heading, { color: palette.ink }]}
        >
          {t('Действовать вместе')}
        </SectionText>
        <SectionText
          maxFontSizeMultiplier={LARGEST}
          style={[styles.heading, styles.intro, { color: socialColors.accent }]}
        >
          {t('Для наших Больших маленьких дел')}
        </SectionText>
        <SectionText style={[styles.about, { color: palette.muted }]}>
          {t('Решать бытовые вопросы, готовить сюрпризы и организовывать мероприятия, принимать вызовы')}
        </SectionText>
      </View>
      {tools.map(tool => {
        // The picture is taken out because `TogetherCard` gets it as a child; title, hint and
        // ground go on as props.
        const { picture, ...card } = cards[tool];
        // The image is hidden from screen readers, since the button already has the title as its
        // label.
        return (
          <TogetherCard key={tool} {...card} onPress={() => onOpen(tool)}>
            <Image source={artwork(picture)} resizeMode="contain" fadeDuration={0} aria-hidden style={styles.picture} />
          </TogetherCard>
        );
      })}
    </>
  );
}

/**
 * The picture keeps its size when the words need more room, and takes no touches itself, so that a
 * press on it counts for the card.
 */
const styles = StyleSheet.create({
  heading: { fontSize: uiSize(42), lineHeight: uiSize(46) },
  intro: { fontFamily: 'serif', fontStyle: 'italic' },
  about: { marginTop: uiSize(8), fontSize: uiSize(13) },
  picture: { flexShrink: 0, width: uiSize(106), height: uiSize(96), pointerEvents: 'none' },
});
