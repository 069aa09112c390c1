import { Image, Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { artwork } from '@/platform/artwork';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { socialColors } from '@/ui/theme/social-colors';
import { useThemePreference } from '@/ui/theme/theme-preference';
import { type WarmPalette, warmTogetherPalette } from '@/ui/theme/warm-palette';

type DeckTool = 'point' | 'surprise' | 'challenge';
type DeckCard = { title: string; hint: string; ground: 'sky' | 'rose' | 'peach'; picture: string };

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

type TogetherToolsDeckProps = {
  onOpen: (tool: DeckTool) => void;
  /** Also what only groups can do. */
  groupOnlyAvailable?: boolean;
};

/** What people can do together, a card each. */
export function TogetherToolsDeck({ onOpen, groupOnlyAvailable = true }: TogetherToolsDeckProps) {
  useLanguage();
  useThemePreference();
  const palette = warmTogetherPalette();
  const tools = (Object.keys(cards) as DeckTool[]).filter(tool => tool !== 'challenge' || groupOnlyAvailable);
  return (
    <>
      <View>
        <SectionText accessibilityRole="header" style={[styles.heading, { color: palette.ink }]}>
          {t('Действовать вместе')}
        </SectionText>
        <SectionText style={[styles.heading, styles.intro, { color: socialColors.accent }]}>
          {t('Для наших Больших маленьких дел')}
        </SectionText>
        <SectionText style={[styles.about, { color: palette.muted }]}>
          {t('Решать бытовые вопросы, готовить сюрпризы и организовывать мероприятия, принимать вызовы')}
        </SectionText>
      </View>
      {tools.map(tool => (
        <Card key={tool} {...cards[tool]} palette={palette} onPress={() => onOpen(tool)} />
      ))}
    </>
  );
}

type CardProps = DeckCard & { palette: WarmPalette; onPress: () => void };

function Card({ title, hint, ground, picture, palette, onPress }: CardProps) {
  useLanguage();
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={t(title)}
      accessibilityHint={t(hint)}
      onPress={onPress}
      style={({ pressed }) => [
        styles.card,
        { backgroundColor: palette[ground], borderColor: palette.line },
        pressed && styles.pressed,
      ]}
    >
      <View style={styles.words}>
        <SectionText style={[styles.title, { color: palette.ink }]}>{t(title)}</SectionText>
        <SectionText style={[styles.hint, { color: palette.muted }]}>{t(hint)}</SectionText>
      </View>
      <Image source={artwork(picture)} resizeMode="contain" fadeDuration={0} aria-hidden style={styles.picture} />
      <SectionText aria-hidden style={[styles.arrow, { color: socialColors.accent }]}>
        ↗
      </SectionText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  heading: { fontSize: uiSize(42), lineHeight: uiSize(46) },
  intro: { fontFamily: 'serif', fontStyle: 'italic' },
  about: { marginTop: uiSize(8), fontSize: uiSize(13) },
  card: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(10),
    minHeight: uiSize(124),
    padding: uiSize(14),
    borderWidth: StyleSheet.hairlineWidth,
    borderRadius: uiSize(22),
  },
  pressed: { opacity: 0.86, transform: [{ scale: 0.99 }] },
  words: { flex: 1, gap: uiSize(4) },
  title: { fontSize: uiSize(21), fontWeight: '700' },
  hint: { fontSize: uiSize(12) },
  picture: { flexShrink: 0, width: uiSize(106), height: uiSize(96), pointerEvents: 'none' },
  arrow: { position: 'absolute', top: uiSize(10), right: uiSize(14), fontSize: uiSize(18) },
});
